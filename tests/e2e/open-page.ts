import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright'
import { test as base, inject } from 'vitest'

let browser: Promise<Browser> | undefined

export interface OpenPage {
  /** A page with a profile of its own, showing the workspace. Faults that the page reports fail the test. */
  (options?: BrowserContextOptions): Promise<Page>
}

/** A test that drives the built page; its pages close with it. */
export const test = base.extend<{ openPage: OpenPage }>({
  // oxlint-disable-next-line no-empty-pattern -- Vitest reads the names of the fixtures that this one uses.
  openPage: async ({}, use) => {
    const faults: string[] = []
    const pages: Page[] = []
    await use(async (options) => {
      browser ??= chromium.connect(inject('browserEndpoint'))
      const context = await (await browser).newContext(options)
      const page = await context.newPage()
      pages.push(page)
      page.on('pageerror', (error) => faults.push(String(error.stack ?? error)))
      page.on('console', (message) => {
        if (message.type() === 'error') faults.push(message.text())
      })
      await page.goto(inject('pageUrl'))
      return page
    })
    await Promise.all(pages.map((page) => page.context().close()))
    if (faults.length > 0) throw new Error(`The page reported faults:\n${faults.join('\n')}`)
  },
})
