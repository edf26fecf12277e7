#!/usr/bin/env python3
"""What is tried inside the machine: adapter hci0 is the desktop's, hci1 and hci2 belong to phones."""
import os
import re
import signal
import subprocess
import sys
import tempfile
import threading
import time
import traceback

SHARE = os.path.dirname(os.path.abspath(__file__)) + "/"
DESK = tempfile.mkdtemp() + "/"
os.environ["KELDO_CLI_HOME"] = DESK + "home"
ADAPTERS = "hci0", "hci1", "hci2"
phones = []


def shell(command):
    return subprocess.run(command, shell=True, text=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT).stdout


class Program:
    """A running program whose output is kept and shown."""

    def __init__(self, *command):
        print("   $", *(part.removeprefix(SHARE) for part in command))
        self.text, self.began = "", time.monotonic()
        self.process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                        stderr=subprocess.STDOUT, bufsize=0)
        self.reader = threading.Thread(target=self.read, daemon=True)
        self.reader.start()

    def read(self):
        while piece := os.read(self.process.stdout.fileno(), 65536).decode(errors="replace"):
            self.text += piece

    def wait_for(self, pattern):
        for _ in range(6000):
            if found := re.search(pattern, self.text):
                return found
            if not self.reader.is_alive():
                break
            time.sleep(0.01)
        raise AssertionError(f"no {pattern!r} in: {self.text}")

    def type(self, text):
        self.process.stdin.write(text.encode())

    def finish(self):
        self.process.stdin.close()
        status = self.process.wait(200)
        self.reader.join()
        print("     " + self.text.strip()[-600:].replace("\n", "\n     "))
        print(f"   = {status} after {time.monotonic() - self.began:.1f} s")
        return status

    def succeed(self):
        assert self.finish() == 0

    def fail(self, reason):
        assert self.finish() == 1 and reason in self.text, f"expected: {reason}"


def cli(*arguments):
    return Program(SHARE + "keldo-cli", *arguments)


class Phone:
    def __init__(self, name, adapter="hci1"):
        self.name, self.adapter = name, adapter
        self.open()
        phones.append(self)

    def open(self):
        self.app = Program(SHARE + "test-phone", "--state", DESK + self.name)
        port = self.app.wait_for(r"port: \S*?(\d+)\n")[1]
        self.radio = Program("python3", SHARE + "phone.py", self.adapter, port)
        self.radio.wait_for("advertising")

    def rest(self):
        """The app goes to the background: it isn't advertised any more, but its service and its links stay."""
        self.radio.process.send_signal(signal.SIGUSR1)
        self.radio.wait_for("at rest")

    def close(self):
        for program in self.radio, self.app:
            program.process.kill()
            program.process.wait()

    def pair(self):
        """Returns the options with which the phone is found without a look around."""
        pairing = cli("pair", "--text", "--ble", "--name", self.name, "--timeout", "60")
        invitation = pairing.wait_for("UR:KELDO-PAIR/[A-Z0-9-/]+")[0]
        self.app.type(invitation + "\n")
        time.sleep(0.2)
        pairing.type("\n")
        asked = pairing.wait_for(r"words (\d) and (\d): ").groups()
        words = self.app.wait_for("words: (.+)\n")[1].split()
        pairing.type(" ".join(words[int(number) - 1] for number in asked) + "\n")
        pairing.succeed()
        return "--device", pairing.wait_for("peripheral ([0-9A-F-]{36})")[1]

    def sign(self, *options, size=1000):
        """Asks for the signature of a contract of `size` bytes, 256 at the least."""
        def head(first, count):
            length = count.to_bytes((count.bit_length() + 7) // 8, "big")
            return bytes([first + len(length)]) + length
        fields = b"\x01" + b"\x80" * 6 + head(0xb7, size) + b"x" * size + b"\xc0"
        with open(f"{DESK}{size}", "wb") as file:
            file.write(b"\x02" + head(0xf7, len(fields)) + fields)
        return cli("sign", file.name, "--chain-id", "1", "--session", self.name, "--ble", "--timeout", "60", *options)

    def begin_signing(self):
        """A request so large that it is under way for long."""
        signing = self.sign(size=600_000)
        signing.wait_for("sending ")
        time.sleep(1)
        return signing


def switch(adapters, on):
    for adapter in adapters:
        shell(f"busctl set-property org.bluez /org/bluez/{adapter} org.bluez.Adapter1 Powered b {str(on).lower()}")


def are_on(adapters):
    """Waits for it, but not for ever."""
    end = time.monotonic() + 20
    while time.monotonic() < end:
        states = [shell(f"busctl get-property org.bluez /org/bluez/{adapter} org.bluez.Adapter1 Powered")
                  for adapter in adapters]
        if states == ["b true\n"] * len(adapters):
            return True
    print("   adapters:", states)
    return False


def no_adapter():
    """The bus would try to start the service, which wants one."""
    pairing = cli("pair", "--text", "--ble")
    pairing.fail("Error: Bluetooth LE is not supported; check that this computer has an adapter")
    assert time.monotonic() - pairing.began < 10


def everyday():
    alice = Phone("alice")
    device = alice.pair()
    alice.sign(size=70_000).succeed()
    cli("receive", "--ble", "--peer", "alice").succeed()
    for _ in range(3):
        alice.sign(*device).succeed()


def two_phones():
    """Alice lays her phone aside, and Bob takes his."""
    alice = Phone("alice")
    alice.pair()
    alice.rest()
    bob = Phone("bob", "hci2")
    bob.pair()
    bob.rest()
    alice.close()
    alice.open()
    alice.sign().succeed()


def app_closed():
    """The phone leaves some time after a command, and comes back."""
    alice = Phone("alice")
    alice.pair()
    time.sleep(3)
    alice.close()
    time.sleep(2)
    switch(["hci1"], False)
    switch(["hci1"], True)
    alice.open()
    alice.sign().succeed()


def at_once():
    """Two commands for one phone, and a third when somebody has thought better of it."""
    alice = Phone("alice")
    device = alice.pair()
    first = alice.sign(size=100_000)
    first.wait_for("sending ")
    second = alice.sign()
    first.succeed()
    second.succeed()
    unwanted = alice.begin_signing()
    unwanted.process.send_signal(signal.SIGINT)
    alice.sign(*device).succeed()


def killed():
    alice = Phone("alice")
    alice.pair()
    signing = alice.begin_signing()
    shell("kill -9 $(pidof keldo-mac-helper)")
    signing.fail("No signature arrived here.")
    alice.sign().succeed()
    signing = alice.begin_signing()
    signing.process.kill()
    time.sleep(1)
    assert not shell("pidof keldo-mac-helper")
    alice.sign().succeed()


def phone_lost():
    alice = Phone("alice")
    alice.pair()
    signing = alice.begin_signing()
    alice.close()
    signing.fail("Bluetooth")
    alice.open()
    signing = alice.begin_signing()
    alice.rest()  # or else bluetoothd 5.66 crashes, which serves the phone, too
    switch(["hci1"], False)
    signing.fail("Bluetooth disconnected")
    alice.close()
    switch(["hci1"], True)
    alice.open()
    alice.sign().succeed()


def service_lost():
    alice = Phone("alice")
    alice.pair()
    signing = alice.begin_signing()
    shell("systemctl kill -s KILL bluetooth")
    signing.fail("Bluetooth")
    alice.close()
    shell("systemctl mask --now bluetooth")
    cli("pair", "--text", "--ble").fail("that the service bluetooth of the package bluez runs")
    shell("systemctl unmask bluetooth; systemctl start bluetooth")
    assert are_on(ADAPTERS)
    switch(ADAPTERS, False)
    cli("pair", "--text", "--ble").fail("Error: Bluetooth is powered off")
    switch(ADAPTERS, True)
    alice.open()
    alice.sign().succeed()


def make_adapters():
    """Three that hear each other."""
    # Phones aren't BlueZ, which as a server refuses values of 511 and 512 bytes (5.66 counts the handle, too), and
    # spreads notifications over several channels, so that they arrive in any order.
    shell("sed -i 's/^#*ExchangeMTU.*/ExchangeMTU = 512/; s/^#*Channels.*/Channels = 1/' /etc/bluetooth/main.conf")
    shell("modprobe hci_vhci")
    while True:
        air = Program(SHARE + "btvirt", "-L", "-l3")
        while not os.path.exists("/sys/class/bluetooth/hci2"):
            time.sleep(0.1)
        shell("systemctl restart bluetooth")
        if are_on(ADAPTERS):
            return
        air.process.kill()  # the kernel loses patience with them when the machine is busy


def forget_phones():
    while phones:
        phones.pop().close()
    for path in re.findall(r"/org/bluez/hci\d/dev_\w{17}\b", shell("busctl --auto-start=no --list tree org.bluez")):
        shell(f"busctl call org.bluez {path[:15]} org.bluez.Adapter1 RemoveDevice o {path}")


def main():
    cli("init").succeed()
    failed = []
    for scenario in (no_adapter, everyday, two_phones, app_closed, at_once, killed, phone_lost, service_lost):
        name = scenario.__name__
        if sys.argv[1:] and name not in sys.argv[1:]:
            continue
        print("==", name)
        try:
            if scenario is not no_adapter and not os.path.exists("/sys/class/bluetooth/hci0"):
                make_adapters()
            scenario()
        except Exception:
            traceback.print_exc(file=sys.stdout)
            failed.append(name)
        forget_phones()
    print("FAILED: " + ", ".join(failed) if failed else "all is well")


main()
