import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** Others may work on the same machine. */
const PATIENCE_MS = 240_000

/** As the browsers' common protocols call them. */
const KEYS: Readonly<Record<string, string>> = {
  Control: '\uE009',
  Enter: '\uE007',
  Escape: '\uE00C',
  End: '\uE010',
  ArrowDown: '\uE015',
}

/** Asks until there is an answer. */
export async function until<T>(what: string, ask: () => Promise<T | null | undefined | false>): Promise<T> {
  const end = performance.now() + PATIENCE_MS
  for (;;) {
    const answer = await ask()
    if (answer) return answer
    if (performance.now() > end) throw new Error(`Waited in vain for ${what}.`)
    await sleep(100)
  }
}

/** A new folder for one browser: its home, with `downloads` in it. */
export async function makeHome(browser: string): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), `vornhall-${browser}-`))
  await mkdir(join(home, 'downloads'))
  return home
}

/** The page in a browser of its own, driven as a person would. */
export abstract class DrivenPage {
  protected constructor(protected readonly home: string) {}

  /** What the page reports. */
  abstract faults(): Promise<readonly string[]>
  abstract close(): Promise<void>
  /** Runs a function in the page. */
  protected abstract run(work: (...texts: string[]) => string, ...texts: string[]): Promise<string>
  /** One device does something, in the words that both protocols share. */
  protected abstract act(source: object): Promise<void>
  /** Gives a file to the page's field for files; false while there is none. */
  protected abstract choose(file: string): Promise<boolean>

  async openFile(name: string, bytes: Uint8Array | string): Promise<void> {
    const file = join(this.home, name)
    await writeFile(file, bytes)
    await until('the field for files', () => this.choose(file))
  }

  /** Presses the innermost element that shows a text, once it is there. */
  async click(selector: string, text: string, times = 1): Promise<void> {
    const find = (wanted: string, shown: string) => {
      const found = [...document.querySelectorAll(wanted)].findLast((element) => {
        const { width, height } = element.getBoundingClientRect()
        return width > 0 && height > 0 && element.textContent.includes(shown)
      })
      if (!found) return ''
      const { left, top, width, height } = found.getBoundingClientRect()
      return JSON.stringify([Math.round(left + width / 2), Math.round(top + height / 2)])
    }
    let last = ''
    // It may still move while the document is laid out.
    const place = await until(`“${text}”`, async () => {
      const value = await this.run(find as never, selector, text)
      const isStill = value !== '' && value === last
      last = value
      return isStill && value
    })
    const [x, y] = JSON.parse(place) as [number, number]
    const press = [
      { type: 'pointerDown', button: 0 },
      { type: 'pause', duration: 40 },
      { type: 'pointerUp', button: 0 },
    ]
    const actions = [{ type: 'pointerMove', x, y }, ...Array.from({ length: times }, () => press).flat()]
    await this.act({ type: 'pointer', id: 'mouse', actions })
  }

  /** Types a text. */
  type(text: string): Promise<void> {
    const actions = [...text].flatMap((value) => [
      { type: 'keyDown', value },
      { type: 'keyUp', value },
    ])
    return this.act({ type: 'key', id: 'keys', actions })
  }

  /** Keys that are held together, such as `Control+s`. */
  press(keys: string): Promise<void> {
    const values = keys.split('+').map((key) => KEYS[key] ?? key)
    const actions = [
      ...values.map((value) => ({ type: 'keyDown', value })),
      ...values.toReversed().map((value) => ({ type: 'keyUp', value })),
    ]
    return this.act({ type: 'key', id: 'keys', actions })
  }

  /** The file that the page hands over. */
  delivered(): Promise<Buffer> {
    const downloads = join(this.home, 'downloads')
    return until('a download', async () => {
      const names = await readdir(downloads)
      if (names.length !== 1 || /\.(?:part|wkdownload)$/.test(names[0]!)) return undefined
      const file = join(downloads, names[0]!)
      // Its name may change once more as it is finished.
      const bytes = await readFile(file).catch(() => undefined)
      if (!bytes?.length) return undefined
      await rm(file)
      return bytes
    })
  }
}
