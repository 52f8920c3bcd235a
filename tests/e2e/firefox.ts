import { type ChildProcess, spawn } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { findProgram } from '../../tools/chromium.mjs'
import { connectWebSocket } from './web-socket'

/** The setting FIREFOX_PATH, else the first one on PATH, else null. */
export const findFirefox = (): string | null => process.env.FIREFOX_PATH || findProgram(['firefox-esr', 'firefox'])

/** Others may work on the same machine. */
const PATIENCE_MS = 60_000

const KEYS: Readonly<Record<string, string>> = {
  Control: '\uE009',
  Enter: '\uE007',
  Escape: '\uE00C',
  End: '\uE010',
  ArrowDown: '\uE015',
}

/** Asks until there is an answer. */
async function until<T>(what: string, ask: () => Promise<T | null | undefined | false>): Promise<T> {
  const end = performance.now() + PATIENCE_MS
  for (;;) {
    const answer = await ask()
    if (answer) return answer
    if (performance.now() > end) throw new Error(`Firefox: waited in vain for ${what}.`)
    await sleep(100)
  }
}

interface Remote {
  readonly type: string
  readonly value?: string
  readonly sharedId?: string
}

/** The page in a Firefox of its own, which is driven by the browsers' common protocol, WebDriver BiDi. */
export class FirefoxPage {
  private constructor(
    private readonly folder: string,
    private readonly process: ChildProcess,
  ) {}

  private socket: Awaited<ReturnType<typeof connectWebSocket>> | undefined
  private readonly waiting = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  private lastCall = 0
  private context = ''
  /** What the page reports. */
  readonly faults: string[] = []

  static async open(program: string, url: string): Promise<FirefoxPage> {
    const folder = await mkdtemp(join(tmpdir(), 'vornhall-firefox-'))
    await mkdir(join(folder, 'downloads'))
    const settings = {
      // Without a window, it has the keyboard's focus all the same.
      'focusmanager.testmode': true,
      'browser.download.folderList': 2,
      'browser.download.dir': join(folder, 'downloads'),
      'browser.download.useDownloadDir': true,
      'browser.shell.checkDefaultBrowser': false,
      'datareporting.policy.dataSubmissionEnabled': false,
      'intl.accept_languages': 'en',
      'remote.active-protocols': 1,
    }
    const lines = Object.entries(settings).map(([name, value]) => `user_pref("${name}", ${JSON.stringify(value)});`)
    await writeFile(join(folder, 'user.js'), lines.join('\n'))
    const browser = spawn(program, ['--headless', '--no-remote', '--profile', folder, '--remote-debugging-port=0'], {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: { ...process.env, HOME: folder, MOZ_HEADLESS_WIDTH: '1280', MOZ_HEADLESS_HEIGHT: '900' },
    })
    const page = new FirefoxPage(folder, browser)
    try {
      await page.connect(url)
      return page
    } catch (error) {
      await page.close()
      throw error
    }
  }

  private async connect(url: string) {
    let said = ''
    this.process.stderr!.on('data', (data: Buffer) => (said += data.toString()))
    const address = await until('its address', async () => {
      if (this.process.exitCode !== null) throw new Error(`Firefox ended: ${said}`)
      return /listening on (ws:\S+)/.exec(said)?.[1]
    })
    this.socket = await connectWebSocket(
      `${address}/session`,
      (text) => this.receive(text),
      () => {
        for (const { reject } of this.waiting.values()) reject(new Error('Firefox has gone.'))
      },
    )
    await this.call('session.new', { capabilities: {} })
    await this.call('session.subscribe', { events: ['log.entryAdded'] })
    // The first tab never has the keyboard's focus.
    const { context } = await this.call<{ context: string }>('browsingContext.create', { type: 'tab' })
    this.context = context
    await this.call('browsingContext.navigate', { context, url, wait: 'complete' })
  }

  private receive(text: string) {
    const { id, type, error, message, result, method, params } = JSON.parse(text) as {
      readonly id?: number
      readonly type: string
      readonly error?: string
      readonly message?: string
      readonly result: never
      readonly method?: string
      readonly params?: { readonly level: string; readonly text: string }
    }
    if (method === 'log.entryAdded' && params!.level === 'error') this.faults.push(params!.text)
    const call = this.waiting.get(id ?? 0)
    if (!call) return
    this.waiting.delete(id!)
    if (type === 'error') call.reject(new Error(`${error}: ${message}`))
    else call.resolve(result)
  }

  private call<T>(method: string, params: object): Promise<T> {
    const id = ++this.lastCall
    return new Promise<T>((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      this.socket!.send(JSON.stringify({ id, method, params }))
    })
  }

  /** Runs a function in the page. It gets and gives texts. */
  private async run(work: (...texts: string[]) => unknown, ...texts: string[]): Promise<Remote> {
    const answer = await this.call<{ result: Remote; exceptionDetails?: { text: string } }>('script.callFunction', {
      functionDeclaration: String(work),
      arguments: texts.map((value) => ({ type: 'string', value })),
      target: { context: this.context },
      awaitPromise: true,
    })
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.text)
    return answer.result
  }

  async openFile(name: string, bytes: Uint8Array | string): Promise<void> {
    const file = join(this.folder, name)
    await writeFile(file, bytes)
    const { sharedId } = await until('the field for files', async () => {
      const input = await this.run(() => document.querySelector('input[type=file]'))
      return input.type === 'node' && input
    })
    await this.call('input.setFiles', { context: this.context, element: { sharedId }, files: [file] })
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
      const { value = '' } = await this.run(find as never, selector, text)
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
  type = (text: string): Promise<void> =>
    this.act({
      type: 'key',
      id: 'keys',
      actions: [...text].flatMap((value) => [
        { type: 'keyDown', value },
        { type: 'keyUp', value },
      ]),
    })

  /** Keys that are held together, such as `Control+s`. */
  press(keys: string): Promise<void> {
    const values = keys.split('+').map((key) => KEYS[key] ?? key)
    const actions = [
      ...values.map((value) => ({ type: 'keyDown', value })),
      ...values.toReversed().map((value) => ({ type: 'keyUp', value })),
    ]
    return this.act({ type: 'key', id: 'keys', actions })
  }

  private async act(source: object): Promise<void> {
    await this.call('input.performActions', { context: this.context, actions: [source] })
  }

  /** The file that the page hands over. */
  async delivered(): Promise<Buffer> {
    const downloads = join(this.folder, 'downloads')
    return until('a download', async () => {
      const names = await readdir(downloads)
      if (names.length !== 1 || names[0]!.endsWith('.part')) return undefined
      const file = join(downloads, names[0]!)
      const bytes = await readFile(file)
      if (bytes.length === 0) return undefined
      await rm(file)
      return bytes
    })
  }

  async close(): Promise<void> {
    const ended = new Promise((resolve) => this.process.once('exit', resolve))
    this.socket?.close()
    if (this.process.exitCode === null && this.process.kill('SIGKILL')) await ended
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  }
}
