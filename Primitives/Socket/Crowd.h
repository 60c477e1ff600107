// Chooses who gives way if a server has no room for another peer.
#pragma once

#include <algorithm>
#include <cstddef>
#include <list>
#include <map>
#include <string>

namespace NmSocket {

// Returns the first peer from the address that occurs most often, or end() if the list is empty. So somebody who sends
// connections in great numbers displaces his own. Each peer has a string `address`.
template <class Peer>
typename std::list<Peer>::iterator FindFirstOfLargestCrowd(std::list<Peer>& peers) {
    std::map<std::string, std::size_t> counts;
    std::size_t most = 0;
    for (const Peer& each : peers) most = std::max(most, ++counts[each.address]);
    return std::find_if(peers.begin(), peers.end(), [&](const Peer& each) { return counts[each.address] == most; });
}

}  // namespace NmSocket
