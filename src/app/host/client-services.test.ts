/*
 * Checks how update channels, release data and service requests are judged, with a fake bridge on
 * the global object in place of the phone app's. Fake timers drive both the polling and
 * `Date.now`, so that waits of over a minute pass at once. `client` has to run before the tested
 * call looks for the bridge, and a second call replaces the first bridge.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  checkAutomaticStoreUpdate,
  type ClientServicesInfo,
  requestService,
  updateChannel,
  validateRelease,
} from './client-services'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * The reply can be fetched `after` milliseconds from now. Without a reply, `takeResult` keeps
 * giving the empty text that means "not yet".
 */
function client(info: Partial<ClientServicesInfo>, reply: unknown, after = 0) {
  const ready = Date.now() + after
  const bridge = {
    getInfo: () => JSON.stringify({ client_id: 'c', ...info }),
    request: vi.fn(() => 'r1'),
    takeResult: () => (Date.now() >= ready && reply ? JSON.stringify(reply) : ''),
  }
  vi.stubGlobal('vornhallServices', bridge)
  return bridge
}

test.each<[Partial<ClientServicesInfo>, string]>([
  [{ platform: 'harmonyos-5', updateChannel: 'website' }, 'appgallery'],
  [{ platform: 'ios' }, 'appstore'],
  [{ platform: 'android-arm' }, 'website'],
  [{ platform: 'android', updateChannel: 'appgallery' }, 'appgallery'],
  [{ platform: 'android', updateChannel: 'other' }, 'unavailable'],
  [{ platform: 'windows' }, 'unavailable'],
])('updates of %j come through %s', (info, channel) => {
  expect(updateChannel({ client_id: 'c', ...info })).toBe(channel)
})

test('only a package from the one allowed place is offered', () => {
  const release = {
    versionCode: 12,
    versionName: '2.10.3',
    url: 'https://dl.example/downloads/vornhall-2.apk',
    sha256: 'a'.repeat(64),
    minSdk: 26,
  }
  expect(validateRelease(release, 'dl.example')).toBe(release)
  // Each fault alone must spoil an otherwise valid release. The longer host fails because the
  // prefix has a slash right after the allowed one, and "../a.apk" because a file name may hold no
  // slash.
  const faults = [
    { versionCode: 0 },
    { versionName: '2.10' },
    { url: 'http://dl.example/downloads/a.apk' },
    { url: 'https://dl.example.evil/downloads/a.apk' },
    { url: 'https://dl.example/downloads/../a.apk' },
    { sha256: 'A'.repeat(64) },
    { minSdk: 25 },
  ]
  for (const fault of faults) {
    expect(() => validateRelease({ ...release, ...fault }, 'dl.example'), JSON.stringify(fault)).toThrow('更新信息无效')
  }
  expect(() => validateRelease(release, '')).toThrow()
})

test('a late reply counts, a missing one ends in the words of its service', async () => {
  // The reply is ready at 64,800 ms, exactly at the 432nd poll of 150 ms and just inside the limit
  // of 65,000.
  client({}, { ok: true, data: 7 }, 64_800)
  const late = requestService('updates')
  await vi.advanceTimersByTimeAsync(65_000)
  expect(await late).toBe(7)
  client({}, undefined)
  // Both requests are gathered before the clock moves, so that their rejections already have a
  // handler when the time runs out.
  const missing = Promise.allSettled([requestService('updates'), requestService('feedback')])
  await vi.advanceTimersByTimeAsync(66_000)
  expect((await missing).map((one) => (one as PromiseRejectedResult).reason.message)).toEqual([
    '请求超时，请检查网络后重试',
    '提交结果暂未确认，请保留内容并稍后确认，避免重复提交',
  ])
  // With no bridge the request fails at once, so the clock needn't move.
  vi.unstubAllGlobals()
  await expect(requestService('updates')).rejects.toThrow('请安装新版应用')
})

test.each<[Partial<ClientServicesInfo>, boolean]>([
  [{ lastCheck: undefined }, true],
  [{ lastCheck: -25 }, true],
  [{ lastCheck: -23 }, false],
  [{ automatic: false }, false],
  [{ platform: 'ios' }, false],
])('the daily look for updates with %j: %s', async (info, asked) => {
  // The table counts in hours from now: -25 is more than a day ago and due, -23 is not. Undefined
  // stays undefined, which the check takes as the epoch and so as long overdue.
  const lastCheck = info.lastCheck && Date.now() + info.lastCheck * 3_600_000
  const reply = { ok: true, data: { channel: 'appgallery', available: true } }
  const bridge = client({ platform: 'harmonyos', automatic: true, ...info, lastCheck }, reply)
  const check = checkAutomaticStoreUpdate()
  // The first poll comes after 150 ms and already finds the reply.
  await vi.advanceTimersByTimeAsync(200)
  // Where no check is due, the bridge must not even be asked.
  expect([await check, bridge.request.mock.calls.length > 0]).toEqual([asked, asked])
})
