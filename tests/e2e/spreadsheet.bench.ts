/*
 * Times a large workbook in a running page, for which the caller supplies a browser context and
 * the page's address. Two kinds of measurement are used: the lengths of tasks that block the page,
 * collected by an observer that must be installed before navigation, and the gaps between drawn
 * frames or from a key to its paint, taken by probes that are started just before the work. Each
 * benchmark opens its file through the page's file input, waits for a known cell, and then runs
 * its steps in a fixed order, since selection, filter and clipboard carry over from one step to
 * the next.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { largeWorkbook } from '@/kernels/xlsx/large-workbook.fixture'
import type { PageBenchmarks } from '../../tools/bench/benchmark'

/** Measures the frames during some work in the page: the longest one. */
async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<{ milliseconds: number }> {
  // The handle keeps the returned closure alive in the page, so the loop runs on there while the
  // work is driven from here; calling the closure later ends it.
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
      // The first entry spans from the start of the probe to the next frame, not a whole frame, so
      // it is dropped: gaps of 3, 16, 48 and 17 give 48. At least two frames must have run.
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
      // The event's time stamp and performance.now() share one clock. The frame callback runs
      // before the page is painted and the timeout after it, so the drawing is counted in.
      const listen = ({ timeStamp }: Event) =>
        requestAnimationFrame(() => setTimeout(() => done(performance.now() - timeStamp)))
      // Capturing on the window comes ahead of the page's own handlers, which could stop the
      // event. With once, no listener is left to react to the next key.
      window.addEventListener('keydown', listen, { once: true, capture: true })
    }),
  }))
  await page.keyboard.press(key)
  return painted.evaluate(({ time }) => time)
}

/**
 * Sorts the given array in place. For an even count it takes the upper of the two middle values:
 * of 10 times, index 5, the sixth shortest. The array must not be empty.
 */
const median = (times: number[]) => ({ milliseconds: times.sort((a, b) => a - b)[Math.floor(times.length / 2)]! })

const XLSX_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
/**
 * Built on first use and kept for further runs, as generating the workbook is costly and not part
 * of what is measured.
 */
let buffer: Buffer | undefined

/** Watches from the start of the page on for work that holds it; gives the longest of each step. */
async function watchTasks(page: Page) {
  // An init script takes effect with the next document, so this function has to be called before
  // the page navigates.
  await page.addInitScript(() => {
    const lengths: number[] = ((window as { taskLengths?: number[] }).taskLengths = [])
    // The browser reports a task as long from 50 milliseconds on; shorter ones never reach the
    // list.
    new PerformanceObserver((list) => lengths.push(...list.getEntries().map(({ duration }) => duration))).observe({
      type: 'longtask',
      buffered: true,
    })
  })
  return async (step: () => Promise<unknown>): Promise<{ milliseconds: number }> => {
    await step()
    // Long changes cover the sheet until they are done.
    await page.waitForTimeout(500)
    await page.locator('.qrn-kit-xlsx-work').waitFor({ state: 'detached', timeout: 120_000 })
    await page.waitForTimeout(300)
    // Taking the entries out empties the list, so that the next step starts from nothing.
    const lengths = await page.evaluate(() => (window as { taskLengths?: number[] }).taskLengths!.splice(0))
    // The 0 stands for a step without a long task; without it, the maximum of an empty list would
    // be -Infinity.
    return { milliseconds: Math.max(0, ...lengths) }
  }
}

export const benchmarks: PageBenchmarks = {
  async 'the longest task with 500,000 rows and 8 columns'(context, url) {
    await context.grantPermissions(['clipboard-read', 'clipboard-write'])
    const page = await context.newPage()
    await page.setViewportSize({ width: 1600, height: 900 })
    const longest = await watchTasks(page)
    await page.goto(url)
    // The result is dropped on purpose: this clears away the tasks of the page's own start, which
    // would otherwise count towards opening.
    await longest(() => page.waitForTimeout(1000))
    // As a file of its own: bytes that come through the browser's protocol hold the page, too.
    const folder = await mkdtemp(join(tmpdir(), 'vornhall-bench-'))
    const path = join(folder, 'large.xlsx')
    await writeFile(path, largeWorkbook(500_000))
    const button = (name: string) => page.getByRole('button', { name, exact: true }).first()
    const select = async (range: string) => {
      const place = page.getByLabel('Name box')
      await place.fill(range)
      await place.press('Enter')
    }
    const opening = await longest(async () => {
      await page.locator('input[type=file]').first().setInputFiles(path)
      // The click waits until the cell is there, which shows that the sheet is drawn, and leaves
      // the sheet ready for what follows.
      await page.getByRole('gridcell', { name: '7', exact: true }).click({ timeout: 120_000 })
    })
    await rm(folder, { recursive: true })
    await page.getByRole('tab', { name: 'Data' }).click()
    const sorting = await longest(() => button('Sort descending').click())
    await button('Filter').click()
    const filtering = await longest(async () => {
      await page
        .getByRole('button', { name: /^Filter Customer \d$/ })
        .last()
        .click()
      await page.getByRole('checkbox').nth(2).click()
      await button('Apply').click()
    })
    // Brings the filtered rows back, so that the steps below work on the full sheet.
    await button('Show all rows').click()
    await page.getByRole('tab', { name: 'Home' }).click()
    await select('A1:H500000')
    const fitting = await longest(async () => {
      await button('Format').click()
      await page.getByRole('menuitem', { name: 'Fit column width' }).click()
    })
    await select('B1:B500000')
    const wrapping = await longest(() => button('Wrap text').click())
    // Fewer rows than before: 200,000 by 8 columns are still 1.6 million cells.
    await select('A1:H200000')
    const copying = await longest(async () => {
      await page.keyboard.press('Control+c')
      // Pressing the keys doesn't wait for the clipboard, so the step is held open while the copy
      // is made.
      await page.waitForTimeout(5000)
    })
    // The copied block is 8 columns wide and lands in J to Q, beside the data in A to H rather
    // than on it.
    await select('J1')
    const pasting = await longest(() => page.keyboard.press('Control+v'))
    return {
      opening,
      sorting,
      filtering,
      'fitting all columns': fitting,
      'wrapping a column': wrapping,
      copying,
      pasting,
    }
  },
  async 'a sheet of 250,000 rows and 8 columns'(context, url) {
    await context.grantPermissions(['clipboard-read', 'clipboard-write'])
    buffer ??= Buffer.from(largeWorkbook())
    const page = await context.newPage()
    await page.goto(url)
    const file = { name: 'large.xlsx', mimeType: XLSX_TYPE, buffer }
    await page.locator('input[type=file]').first().setInputFiles(file)
    await page.getByRole('gridcell', { name: '7', exact: true }).click()

    const scroll = await longestFrame(page, async () => {
      // 60 turns of 240 pixels make 14,400 pixels, at about one turn for each frame of a 60 Hz
      // screen.
      for (let step = 0; step < 60; step++) {
        await page.mouse.wheel(0, 240)
        await page.waitForTimeout(16)
      }
    })
    const [typing, entering]: number[][] = [[], []]
    for (let row = 0; row < 10; row++) {
      // Each round types into a cell and then commits it, so the two lists get 10 samples each, in
      // turn.
      typing!.push(await keyToPaint(page, '7'))
      entering!.push(await keyToPaint(page, 'Enter'))
    }
    // Wraps the page's clipboard write before the keys are pressed, so that its completion can be
    // awaited. The binding is needed because the native method fails without its clipboard object.
    const written = await page.evaluateHandle(() => ({
      done: new Promise<void>((done) => {
        const { clipboard } = navigator
        const write = clipboard.write.bind(clipboard)
        clipboard.write = (items) => write(items).then(done)
      }),
    }))
    // This clock runs in the test process, so the total includes the way of the keys to the
    // browser.
    const start = performance.now()
    const copyFrame = await longestFrame(page, async () => {
      await page.keyboard.press('Control+a')
      await page.keyboard.press('Control+c')
      await written.evaluate(({ done }) => done)
    })
    const copied = { milliseconds: performance.now() - start }
    const { length } = await page.evaluate(() => navigator.clipboard.readText())
    // Guards the figures: a copy that silently yielded little or nothing would otherwise look very
    // fast.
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
