/*
 * Drives a headless Firefox over a WebSocket. `open` writes a profile, starts the process, reads
 * the address it prints and connects, so a caller gets a page that is already loaded. Requests go
 * out through `call`, each under its own number, and `receive` matches answers by that number, so
 * they may come in any order. Page errors arrive between them on the same socket and are gathered
 * for `faults`. `close` must come last, as it ends the process and deletes the profile.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findProgram } from '../../tools/chromium.mjs'
import { DrivenPage, makeHome, until } from './driven-page'
import { connectWebSocket } from './web-socket'

/** The setting FIREFOX_PATH, else the first one on PATH, else null. */
export const findFirefox = (): string | null => process.env.FIREFOX_PATH || findProgram(['firefox-esr', 'firefox'])

/**
 * What a script in the page gave back. A string comes in `value`; a DOM node has no value here,
 * only a `sharedId` by which later commands can name it.
 */
interface Remote {
  readonly type: string
  readonly value?: string
  readonly sharedId?: string
}

/** The page in Firefox, which is driven by the browsers' common protocol, WebDriver BiDi. */
export class FirefoxPage extends DrivenPage {
  private constructor(
    home: string,
    private readonly process: ChildProcess,
  ) {
    super(home)
  }

  private socket: Awaited<ReturnType<typeof connectWebSocket>> | undefined
  /**
   * Calls still without an answer, by their number. `call` adds an entry, and `receive` takes it
   * out before settling it.
   */
  private readonly waiting = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  private lastCall = 0
  private context = ''
  private readonly errors: string[] = []

  static async open(program: string, url: string): Promise<FirefoxPage> {
    const folder = await makeHome('firefox')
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
    // JSON.stringify quotes texts and leaves numbers and booleans bare, as in
    // `user_pref("browser.download.folderList", 2);`.
    const lines = Object.entries(settings).map(([name, value]) => `user_pref("${name}", ${JSON.stringify(value)});`)
    await writeFile(join(folder, 'user.js'), lines.join('\n'))
    // Port 0 lets the system pick a free one, so several browsers can run side by side. The port
    // is then known only from what Firefox prints, hence the pipe for stderr.
    const browser = spawn(program, ['--headless', '--no-remote', '--profile', folder, '--remote-debugging-port=0'], {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: { ...process.env, HOME: folder, MOZ_HEADLESS_WIDTH: '1280', MOZ_HEADLESS_HEIGHT: '900' },
    })
    const page = new FirefoxPage(folder, browser)
    try {
      await page.connect(url)
      return page
    } catch (error) {
      // The caller never gets this page, so nobody else could end the process or remove its
      // folder.
      await page.close()
      throw error
    }
  }

  private async connect(url: string) {
    // Output comes in pieces that may cut the address line in two, so the search runs over all of
    // it so far.
    let said = ''
    this.process.stderr!.on('data', (data: Buffer) => (said += data.toString()))
    const address = await until('the address of Firefox', async () => {
      if (this.process.exitCode !== null) throw new Error(`Firefox ended: ${said}`)
      return /listening on (ws:\S+)/.exec(said)?.[1]
    })
    this.socket = await connectWebSocket(
      `${address}/session`,
      (text) => this.receive(text),
      () => {
        // Without this, a call under way when the socket closes would wait for ever.
        for (const { reject } of this.waiting.values()) reject(new Error('Firefox has gone.'))
      },
    )
    // The order counts: commands need a session, and the subscription comes before the navigation
    // so that errors during loading are heard too.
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
    if (method === 'log.entryAdded' && params!.level === 'error') this.errors.push(params!.text)
    // Events carry no id. They look up 0, which is never in the map because the first call gets 1,
    // and so end at the next line.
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

  /**
   * Only the source text of `work` reaches the page, so it can't use variables from around it;
   * whatever it needs must come in through `texts`. A promise it returns is awaited there.
   */
  private async evaluate(work: (...texts: string[]) => unknown, ...texts: string[]): Promise<Remote> {
    const answer = await this.call<{ result: Remote; exceptionDetails?: { text: string } }>('script.callFunction', {
      functionDeclaration: String(work),
      arguments: texts.map((value) => ({ type: 'string', value })),
      target: { context: this.context },
      awaitPromise: true,
    })
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.text)
    return answer.result
  }

  protected async run(work: (...texts: string[]) => string, ...texts: string[]): Promise<string> {
    return (await this.evaluate(work, ...texts)).value ?? ''
  }

  protected async act(source: object): Promise<void> {
    await this.call('input.performActions', { context: this.context, actions: [source] })
  }

  protected async choose(file: string): Promise<boolean> {
    const { type, sharedId } = await this.evaluate(() => document.querySelector('input[type=file]:not([accept])'))
    // Without a matching input, querySelector gives null, whose type is not 'node'.
    if (type !== 'node') return false
    await this.call('input.setFiles', { context: this.context, element: { sharedId }, files: [file] })
    return true
  }

  faults = async (): Promise<readonly string[]> => this.errors

  async close(): Promise<void> {
    // Listens before the kill, so that the exit can't slip by unheard.
    const ended = new Promise((resolve) => this.process.once('exit', resolve))
    this.socket?.close()
    // `kill` gives false when there is no process left to signal; waiting then could last for
    // ever. The folder goes only afterwards, since a running Firefox would still write to it.
    if (this.process.exitCode === null && this.process.kill('SIGKILL')) await ended
    await rm(this.home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  }
}
