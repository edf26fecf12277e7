#!/usr/bin/env python3
"""A phone's radio: advertises the service on one adapter, and carries its bytes to a test-phone that listens on TCP.

phone.py ADAPTER PORT. Each subscription is one conversation. As with a real phone's app, nothing here can end the
Bluetooth link. SIGUSR1 sends the app to the background: it is no longer advertised, but its service stays."""
import signal
import socket
import sys

import dbus
import dbus.mainloop.glib
import dbus.service
from gi.repository import GLib

ADAPTER, PORT = sys.argv[1], int(sys.argv[2])
ROOT = "/phone/" + ADAPTER
CHARACTERISTIC = "org.bluez.GattCharacteristic1"
SERVICE_UUID = "97d62d61-d20a-4ef4-827a-275aa9c69efb"


class Published(dbus.service.Object):
    def __init__(self, path, interface, **properties):
        super().__init__(bus, ROOT + path)
        self.path, self.interface, self.properties = dbus.ObjectPath(ROOT + path), interface, properties

    @dbus.service.method("org.freedesktop.DBus.Properties", in_signature="s", out_signature="a{sv}")
    def GetAll(self, _interface):
        return self.properties

    @dbus.service.signal("org.freedesktop.DBus.Properties", signature="sa{sv}as")
    def PropertiesChanged(self, interface, changed, invalidated):
        pass


class Application(dbus.service.Object):
    @dbus.service.method("org.freedesktop.DBus.ObjectManager", out_signature="a{oa{sa{sv}}}")
    def GetManagedObjects(self):
        return {item.path: {item.interface: item.properties} for item in (service, rx, tx)}


class ToPhone(Published):
    @dbus.service.method(CHARACTERISTIC, in_signature="aya{sv}", byte_arrays=True)
    def WriteValue(self, value, options):
        tx.mtu = int(options.get("mtu", tx.mtu))
        if tx.app:
            tx.app.sendall(bytes(value))


class FromPhone(Published):
    app, mtu, watch = None, 23, 0
    resting = False

    @dbus.service.method(CHARACTERISTIC)
    def StartNotify(self):
        self.StopNotify()
        self.app = socket.create_connection(("127.0.0.1", PORT))
        self.watch = GLib.io_add_watch(self.app, GLib.IO_IN | GLib.IO_HUP, self.answer)

    @dbus.service.method(CHARACTERISTIC)
    def StopNotify(self):
        if self.app:
            GLib.source_remove(self.watch)
            self.app.close()
            self.app = None

    def answer(self, *_):
        # BlueZ 5.66 as a server cuts what is longer, because it packs several notifications into one.
        value = self.app.recv(min(self.mtu - 5, 512))
        if value:
            self.PropertiesChanged(CHARACTERISTIC, {"Value": dbus.ByteArray(value)}, [])
        else:
            self.StopNotify()
        return bool(value)


def ignore(*_):
    pass


def advertise(then=ignore):
    manager.RegisterAdvertisement(advertisement.path, NONE, reply_handler=then, error_handler=ignore)


def advertise_again():
    """An emulated controller is heard once when it begins to advertise, which a scan that only begins may miss."""
    def then(*_):
        if tx.resting:
            print("at rest", flush=True)
        else:
            advertise()
    if tx.resting or not tx.app:
        manager.UnregisterAdvertisement(advertisement.path, reply_handler=then, error_handler=then)
    return not tx.resting


def begin():
    print("advertising", flush=True)
    GLib.timeout_add(500, advertise_again)


def rest():
    tx.resting = True


dbus.mainloop.glib.DBusGMainLoop(set_as_default=True)
bus = dbus.SystemBus()
NONE = dbus.Dictionary({}, signature="sv")
service = Published("/service", "org.bluez.GattService1", UUID=SERVICE_UUID, Primary=True)
rx = ToPhone("/service/rx", CHARACTERISTIC, UUID="588960d5-f047-4390-b3ee-057c772bced1", Service=service.path,
             Flags=["write"])
tx = FromPhone("/service/tx", CHARACTERISTIC, UUID="ea6b9321-9ef6-450d-9647-85761bcb4344", Service=service.path,
               Flags=["notify"])
advertisement = Published("/advertisement", "org.bluez.LEAdvertisement1", Type="peripheral",
                          ServiceUUIDs=[SERVICE_UUID])
application = Application(bus, ROOT)
adapter = bus.get_object("org.bluez", "/org/bluez/" + ADAPTER)
manager = dbus.Interface(adapter, "org.bluez.LEAdvertisingManager1")
loop = GLib.MainLoop()
dbus.Interface(adapter, "org.bluez.GattManager1").RegisterApplication(
    ROOT, NONE, error_handler=print, reply_handler=lambda: advertise(begin))
GLib.unix_signal_add(GLib.PRIORITY_DEFAULT, signal.SIGUSR1, rest)
bus.watch_name_owner("org.bluez", lambda owner: owner or loop.quit())
loop.run()
