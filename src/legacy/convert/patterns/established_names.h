// Outside this source, some actions of arcs.cpp are known by longer names. Here they are, for those
// who look one up.
#pragma once

namespace tzc::convert {
namespace {

constexpr auto _tzcConv_EnableFirstChannel = writeNth<0>;
constexpr auto _tzcConv_EnableSecondChannel = writeNth<1>;
constexpr auto _tzcConv_EnableThirdChannel = writeNth<2>;
constexpr auto _tzcConv_EnableFourthChannel = writeNth<3>;
constexpr auto _tzcConv_SwizzleFirstChannel = readNth<0>;
constexpr auto _tzcConv_SwizzleSecondChannel = readNth<1>;
constexpr auto _tzcConv_SwizzleThirdChannel = readNth<2>;
constexpr auto _tzcConv_SwizzleFourthChannel = readNth<3>;
constexpr auto _tzcConv_BroadcastFirstSelector = pickNth<0>;
constexpr auto _tzcConv_BroadcastSecondSelector = pickNth<1>;
constexpr auto _tzcConv_BroadcastThirdSelector = pickNth<2>;
constexpr auto _tzcConv_BroadcastFourthSelector = pickNth<3>;

}  // namespace
}  // namespace tzc::convert
