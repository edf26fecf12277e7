// start_bench compares the other programs with this one, which costs what every C++ program costs.
int main()
{
    return 0;
}
