import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright'
import { test as base, inject } from 'vitest'

let browser: Promise<Browser> | undefined

interface PageOptions extends BrowserContextOptions {
  /** The workspace with a small text editor instead of the suite's editors. */
  readonly plainText?: boolean
  /** A host without the workspace, which embeds single editors (`window.embed`). */
  readonly embedding?: boolean
  /** The example of a host's page, with an editor for each kind of file. */
  readonly example?: boolean
  /** While the page has nothing else to do, it fetches what people may need later. Most tests end before: it only slows them. */
  readonly fetchesAhead?: boolean
  /** Runs in the page before anything else. */
  readonly before?: (page: Page) => Promise<unknown>
}

export interface OpenPage {
  /** A page with a profile of its own, showing the workspace. Faults that the page reports fail the test. */
  (options?: PageOptions): Promise<Page>
}

/** As on a phone held upright. */
export const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true } as const

/** A test that drives the built page; its pages close with it. */
export const test = base.extend<{ openPage: OpenPage }>({
  // oxlint-disable-next-line no-empty-pattern -- Vitest reads the names of the fixtures that this one uses.
  openPage: async ({}, use) => {
    const faults: string[] = []
    const pages: Page[] = []
    await use(async ({ plainText, embedding, example, fetchesAhead, before, ...options } = {}) => {
      browser ??= chromium.connect(inject('browserEndpoint'))
      const context = await (await browser).newContext(options)
      // Others may work on the same machine.
      context.setDefaultTimeout(240_000)
      if (!fetchesAhead) {
        await context.addInitScript(() => Object.defineProperty(navigator, 'connection', { value: { saveData: true } }))
      }
      const page = await context.newPage()
      pages.push(page)
      page.on('pageerror', (error) => faults.push(String(error.stack ?? error)))
      page.on('console', (message) => {
        if (message.type() === 'error') faults.push(message.text())
      })
      await before?.(page)
      const own = plainText
        ? 'tests/e2e/plain-text/'
        : embedding
          ? 'tests/e2e/embedding/'
          : example
            ? 'examples/host/'
            : ''
      await page.goto(inject('pageUrl') + own)
      return page
    })
    await Promise.all(pages.map((page) => page.context().close()))
    if (faults.length > 0) throw new Error(`The page reported faults:\n${faults.join('\n')}`)
  },
})
