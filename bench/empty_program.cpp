// What every C++ program costs.
int main()
{
    return 0;
}
