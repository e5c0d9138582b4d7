// Outside this source, some actions of arcs.cpp are known by longer names. Here they are, for those
// who look one up.
#pragma once

namespace tzc::convert {
namespace {

constexpr auto _tzcConv_EnableFirstChannel = enableChannel<0>;
constexpr auto _tzcConv_EnableSecondChannel = enableChannel<1>;
constexpr auto _tzcConv_EnableThirdChannel = enableChannel<2>;
constexpr auto _tzcConv_EnableFourthChannel = enableChannel<3>;
constexpr auto _tzcConv_SwizzleFirstChannel = swizzleChannel<0>;
constexpr auto _tzcConv_SwizzleSecondChannel = swizzleChannel<1>;
constexpr auto _tzcConv_SwizzleThirdChannel = swizzleChannel<2>;
constexpr auto _tzcConv_SwizzleFourthChannel = swizzleChannel<3>;
constexpr auto _tzcConv_BroadcastFirstSelector = broadcastSelector<0>;
constexpr auto _tzcConv_BroadcastSecondSelector = broadcastSelector<1>;
constexpr auto _tzcConv_BroadcastThirdSelector = broadcastSelector<2>;
constexpr auto _tzcConv_BroadcastFourthSelector = broadcastSelector<3>;

}  // namespace
}  // namespace tzc::convert
