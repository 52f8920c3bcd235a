/*
 * Prepares what the end-to-end tests share. They get just two strings, the page's address and the
 * browser's endpoint, handed over with provide and typed by the declaration below.
 */
import { chromium } from 'playwright'
import type { TestProject } from 'vitest/node'
import { chromiumForTests } from '../../tools/chromium.mjs'
import { serveBuiltPage } from '../../tools/page-server.mjs'

declare module 'vitest' {
  interface ProvidedContext {
    pageUrl: string
    browserEndpoint: string
  }
}

const indexOf = (folder: string) => `${folder}/index.html`

/** Builds and serves the page and opens a browser, once for all end-to-end tests of a run. */
export default async function setUp(project: TestProject) {
  const [server, browser] = await Promise.all([
    serveBuiltPage({
      build: {
        rolldownOptions: {
          input: ['index.html', ...['tests/e2e/plain-text', 'tests/e2e/embedding', 'examples/host'].map(indexOf)],
        },
      },
    }),
    chromium.launchServer(chromiumForTests()),
  ])
  project.provide('pageUrl', server.url)
  project.provide('browserEndpoint', browser.wsEndpoint())
  // Vitest calls this after the run. The browser goes first, so its pages no longer use the server
  // when that closes.
  return async () => {
    await browser.close()
    await server.close()
  }
}
