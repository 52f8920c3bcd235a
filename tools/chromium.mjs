import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']

/** The browser that tests and screenshots use: the setting CHROMIUM_PATH, else the first one on PATH, else null. */
export const findChromium = () => process.env.CHROMIUM_PATH || findProgram(NAMES)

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
