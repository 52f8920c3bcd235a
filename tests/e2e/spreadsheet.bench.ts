import type { Page } from 'playwright'
import { largeWorkbook } from '@/kernels/xlsx/large-workbook.fixture'
import type { PageBenchmarks } from '../../tools/bench/benchmark'

/** Measures the frames during some work in the page: the longest one. */
async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<{ milliseconds: number }> {
  const end = await page.evaluateHandle(() => {
    const frames: number[] = []
    let last = performance.now()
    let isOver = false
    const step = (now: number) => {
      frames.push(now - last)
      last = now
      if (!isOver) requestAnimationFrame(step)
    }
    requestAnimationFrame(step)
    return () => {
      isOver = true
      return Math.max(...frames.slice(1))
    }
  })
  await work()
  return { milliseconds: await end.evaluate((stop) => stop()) }
}

/** From a key to the frame that shows what it did. */
async function keyToPaint(page: Page, key: string): Promise<number> {
  // In an object, so that it is there, and not yet over, before the key is pressed.
  const painted = await page.evaluateHandle(() => ({
    time: new Promise<number>((done) => {
      const listen = ({ timeStamp }: Event) =>
        requestAnimationFrame(() => setTimeout(() => done(performance.now() - timeStamp)))
      window.addEventListener('keydown', listen, { once: true, capture: true })
    }),
  }))
  await page.keyboard.press(key)
  return painted.evaluate(({ time }) => time)
}

const median = (times: number[]) => ({ milliseconds: times.sort((a, b) => a - b)[Math.floor(times.length / 2)]! })

const XLSX_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
let buffer: Buffer | undefined

export const benchmarks: PageBenchmarks = {
  async 'a sheet of 250,000 rows and 8 columns'(context, url) {
    await context.grantPermissions(['clipboard-read', 'clipboard-write'])
    buffer ??= Buffer.from(largeWorkbook())
    const page = await context.newPage()
    await page.goto(url)
    const file = { name: 'large.xlsx', mimeType: XLSX_TYPE, buffer }
    await page.locator('input[type=file]').first().setInputFiles(file)
    await page.getByRole('gridcell', { name: '7', exact: true }).click()

    const scroll = await longestFrame(page, async () => {
      for (let step = 0; step < 60; step++) {
        await page.mouse.wheel(0, 240)
        await page.waitForTimeout(16)
      }
    })
    const [typing, entering]: number[][] = [[], []]
    for (let row = 0; row < 10; row++) {
      typing!.push(await keyToPaint(page, '7'))
      entering!.push(await keyToPaint(page, 'Enter'))
    }
    const written = await page.evaluateHandle(() => ({
      done: new Promise<void>((done) => {
        const { clipboard } = navigator
        const write = clipboard.write.bind(clipboard)
        clipboard.write = (items) => write(items).then(done)
      }),
    }))
    const start = performance.now()
    const copyFrame = await longestFrame(page, async () => {
      await page.keyboard.press('Control+a')
      await page.keyboard.press('Control+c')
      await written.evaluate(({ done }) => done)
    })
    const copied = { milliseconds: performance.now() - start }
    const { length } = await page.evaluate(() => navigator.clipboard.readText())
    if (length < 1_000_000) throw new Error('The sheet is not on the clipboard')
    return {
      'longest frame while scrolling': scroll,
      'a key in a cell': median(typing!),
      'Enter, which calculates': median(entering!),
      'select all and copy': copied,
      'longest frame while copying': copyFrame,
    }
  },
}
