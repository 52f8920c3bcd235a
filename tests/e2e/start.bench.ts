/*
 * Measures a fresh load of the page: how much script and style it fetches, when it first paints,
 * and when it first falls idle. Responses are gathered from before navigation on, and their bodies
 * are weighed once the timings are taken.
 */
import { gzipSync } from 'node:zlib'
import type { Response } from 'playwright'
import type { PageBenchmarks } from '../../tools/bench/benchmark'

export const benchmarks: PageBenchmarks = {
  async 'start of the page'(context, url) {
    const page = await context.newPage()
    const loaded: Response[] = []
    page.on('response', (response) => loaded.push(response))
    await page.goto(url, { waitUntil: 'load' })
    await page.getByRole('main').waitFor()
    const { paint, interactive } = await page.evaluate(async () => {
      // The next frame that the page draws with nothing left to do is the first moment in which it answers.
      await new Promise((resolve) => requestIdleCallback(resolve))
      const [first] = performance.getEntriesByName('first-contentful-paint')
      // Both times count from the start of the navigation. A missing paint entry gives NaN rather
      // than a false 0.
      return { paint: first?.startTime ?? Number.NaN, interactive: performance.now() }
    })
    const compressed = async (type: string) => {
      const bodies = loaded.filter((response) => response.request().resourceType() === type).map((one) => one.body())
      // Compressing here makes the sizes independent of how the server sends the files.
      return (await Promise.all(bodies)).reduce((sum, body) => sum + gzipSync(body).length, 0)
    }
    return {
      'compressed script': { bytes: await compressed('script') },
      'compressed style': { bytes: await compressed('stylesheet') },
      'first paint': { milliseconds: paint },
      interactive: { milliseconds: interactive },
    }
  },
}
