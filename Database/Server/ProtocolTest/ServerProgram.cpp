// Runs a database server for protocol_test.py. The argument is the server document. The program prints the port, and
// stops the server when its standard input ends.
#include <iostream>
#include <limits>

#include "Database/Server/Server.h"

int main(int count, char** arguments) {
    if (count != 2) return 2;
    NmDatabase::CmServer server;
    server.Start(arguments[1], NmDatabase::SmMaintenance::With);
    std::cout << server.GetPort() << std::endl;
    std::cin.ignore(std::numeric_limits<std::streamsize>::max());
    server.Stop();
}
