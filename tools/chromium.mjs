import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']

/** The browser that tests and screenshots use: the setting CHROMIUM_PATH, else the first one on PATH, else null. */
export const findChromium = () => process.env.CHROMIUM_PATH || findProgram(NAMES)

/** Each window would load a page of its own for the address bar's suggestions, which takes longer than many a test. */
const NEEDLESS = ['WebUIOmniboxPopup', 'WebUIOmniboxFullPopup', 'WebUIOmniboxAimPopup']

/** What Playwright leaves out itself: Chromium hears the last list only. */
const LEFT_OUT_BY_PLAYWRIGHT = [
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
]

/** With which settings Playwright starts the browser for tests. */
export const chromiumForTests = () => ({
  executablePath: findChromium() ?? undefined,
  args: [`--disable-features=${[...LEFT_OUT_BY_PLAYWRIGHT, ...NEEDLESS]}`],
})

/** The first of these programs that is on PATH, else null. */
export function findProgram(names) {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const file = join(folder, name)
      try {
        accessSync(file, constants.X_OK)
        return file
      } catch {
        // not here
      }
    }
  }
  return null
}
