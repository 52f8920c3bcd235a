/*
 * Runs WebKitGTK on a virtual screen and steers it with WebDriver commands over HTTP. `open` makes
 * a home folder, starts the screen, then the driver that needs its number, then a session whose
 * address all later commands build on. The methods that `DrivenPage` asks for are each turned into
 * such commands. `close` ends both programs before it removes the home folder, and also clears up
 * after a start that failed halfway.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { findProgram } from '../../tools/chromium.mjs'
import { DrivenPage, makeHome, until } from './driven-page'

/** The driver of WebKitGTK and a screen without a monitor, else null. */
export function findWebKit(): readonly [driver: string, screen: string] | null {
  const [driver, screen] = [findProgram(['WebKitWebDriver']), findProgram(['Xvfb'])]
  return driver && screen ? [driver, screen] : null
}

async function freePort(): Promise<number> {
  // Port 0 lets the system pick. The port is given up again before it is returned, so that the
  // driver can take it.
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}

async function send<T>(method: string, address: string, body?: object): Promise<T> {
  const answer = await fetch(address, { method, ...(body && { body: JSON.stringify(body) }) })
  const { value } = (await answer.json()) as { value: T & { error?: string; message?: string } }
  if (!answer.ok) throw new Error(`${value.error}: ${value.message}`)
  return value
}

/** The page in WebKitGTK's test browser, on a screen of its own, which is driven by the common protocol WebDriver. */
export class WebKitPage extends DrivenPage {
  private readonly programs: ChildProcess[] = []
  private session = ''

  static async open([driver, screen]: readonly [string, string], url: string): Promise<WebKitPage> {
    const page = new WebKitPage(await makeHome('webkit'))
    try {
      await page.start(driver, screen)
      await page.call('url', { url })
      // Has to follow the `url` command: the list lives on the window, and a newly loaded page
      // gets a new one. `faults` reads it from there.
      await page.run(() => {
        const faults: string[] = []
        Object.assign(window, { faults })
        addEventListener('error', ({ message }) => faults.push(message))
        addEventListener('unhandledrejection', ({ reason }) => faults.push(String(reason)))
        return ''
      })
      return page
    } catch (error) {
      await page.close()
      throw error
    }
  }

  private async start(driver: string, screen: string) {
    const settings = join(this.home, 'settings')
    await mkdir(settings)
    await writeFile(join(settings, 'user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/downloads"\n')
    const display = spawn(screen, ['-displayfd', '3', '-screen', '0', '1280x900x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    })
    // Noted right after the spawn, so that `close` finds the program even if a later step throws.
    this.programs.push(display)
    let number = ''
    display.stdio[3]!.on('data', (data: Buffer) => (number += data.toString()))
    // The screen writes its number and a line break to descriptor 3. The digits may come in
    // pieces, so only the line break shows that the number is whole: "99\n" becomes the display
    // ":99".
    await until('a screen', async () => number.endsWith('\n'))

    const port = await freePort()
    const places = { HOME: this.home, XDG_CONFIG_HOME: settings, DISPLAY: `:${number.trim()}`, GDK_BACKEND: 'x11' }
    const env = { ...process.env, ...places }
    // In a group of its own, the browser ends with its driver.
    const program = spawn(driver, [`--port=${port}`], { stdio: 'ignore', detached: true, env })
    this.programs.push(program)
    const address = `http://127.0.0.1:${port}`
    // A refused connection counts as "not yet" here, not as a failure.
    await until('the driver of WebKit', () => fetch(`${address}/status`).catch(() => undefined))
    const { sessionId } = await send<{ sessionId: string }>('POST', `${address}/session`, { capabilities: {} })
    this.session = `${address}/session/${sessionId}`
    await this.call('window/rect', { x: 0, y: 0, width: 1280, height: 900 })
  }

  private call<T>(command: string, body: object): Promise<T> {
    return send('POST', `${this.session}/${command}`, body)
  }

  /**
   * The function travels as source text, so it can't use variables from around it. What it needs
   * has to come in through `texts`.
   */
  protected run(work: (...texts: string[]) => string, ...texts: string[]): Promise<string> {
    return this.call('execute/sync', { script: `return (${String(work)})(...arguments)`, args: texts })
  }

  protected async act(source: object): Promise<void> {
    await this.call('actions', { actions: [source] })
  }

  protected async choose(file: string): Promise<boolean> {
    const query = { using: 'css selector', value: 'input[type=file]:not([accept])' }
    const [input] = await this.call<readonly Readonly<Record<string, string>>[]>('elements', query)
    if (!input) return false
    // The driver describes an element as an object whose value is the reference, so the value is
    // taken without naming its key.
    await this.call(`element/${Object.values(input)[0]}/value`, { text: file })
    return true
  }

  async faults(): Promise<readonly string[]> {
    return JSON.parse(await this.run(() => JSON.stringify((window as never as { faults: unknown }).faults)))
  }

  async close(): Promise<void> {
    // The driver goes first, while its screen still runs. A negative id kills a whole process
    // group, which only the driver leads, as it was started detached; the screen is killed by its
    // own id.
    for (const program of this.programs.toReversed()) {
      // A program that has already ended would raise no further exit event, and waiting for one
      // would hang.
      if (program.exitCode !== null || program.signalCode !== null || program.pid === undefined) continue
      const ended = once(program, 'exit')
      process.kill(program.spawnargs.includes('-displayfd') ? program.pid : -program.pid, 'SIGKILL')
      await ended
    }
    await rm(this.home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  }
}
