/*
 * Measures how long the built page takes to show large documents, and for how long it blocks its
 * main thread meanwhile. Every benchmark writes its documents to temporary files, opens the start
 * page in the context it is given and returns milliseconds under the names of its results. Times
 * to the first picture are taken by a clock inside the page, while the longest task comes from a
 * browser trace. The waits between the steps keep the work of one step out of the figures of the
 * next.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { BrowserContext, Page } from 'playwright'
import { largeDocument } from '@/kernels/docx/large-document.fixture'
import { largeDeck } from '@/kernels/pptx/large-deck.fixture'
import { drawingFile, outline, shape } from '@/kernels/vsdx/drawing.fixture'
import { largeWorkbook } from '@/kernels/xlsx/large-workbook.fixture'
import type { PageBenchmarks } from '../../tools/bench/benchmark'

interface Kind {
  readonly extension: string
  /** What is there once people see the document. */
  readonly shown: string
  /**
   * A function, so that a large document is built only when its turn comes.
   */
  readonly make: () => Uint8Array
}

/** Of each kind as large as people have them. */
const kinds: Readonly<Record<string, Kind>> = {
  'Word, 800 pages': {
    extension: 'docx',
    shown: '.qrn-kit-docx-word-page [data-word-block-id]',
    make: () => largeDocument(16_000),
  },
  'presentation, 100 slides': { extension: 'pptx', shown: '.qrn-kit-pptx-slide-view', make: () => largeDeck(100) },
  'drawing, 2,900 shapes': {
    extension: 'vsdx',
    shown: 'canvas.qrn-kit-vsdx-canvas-layer[data-rendered=true]',
    make: () => largeDrawing(2900),
  },
  'workbook, 250,000 rows': { extension: 'xlsx', shown: '[role=gridcell]', make: () => largeWorkbook() },
}

/**
 * Lays the shapes out in rows of 60, at a pitch of 1/6 across and 1/5 up, so that shapes of 0.15
 * by 0.1 don't touch. Index 61 is the second shape of the second row: PinX = 1/6 + 0.1 = 0.267 and
 * PinY = 1/5 + 0.1 = 0.3. With 2,900 shapes the 49th row holds the last 20.
 */
function largeDrawing(count: number): Uint8Array {
  const lines = ['MoveTo X=0 Y=0', 'LineTo X=0.15 Y=0', 'LineTo X=0.15 Y=0.1', 'LineTo X=0 Y=0.1', 'LineTo X=0 Y=0']
  const shapes = Array.from({ length: count }, (_, index) => {
    const place = `PinX=${(index % 60) / 6 + 0.1} PinY=${Math.floor(index / 60) / 5 + 0.1} Width=0.15 Height=0.1`
    return shape({
      id: index + 1,
      cells: `${place} LocPinX=0.075 LocPinY=0.05`,
      content: `${outline(...lines)}<Text>Step ${index}</Text>`,
    })
  })
  return drawingFile({ shapes })
}

/** As files of their own: bytes that come through the browser's protocol hold the page, too. */
async function withFiles<Result>(
  extension: string,
  contents: readonly Uint8Array[],
  use: (...paths: string[]) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'vornhall-bench-'))
  const paths = contents.map((_, index) => join(folder, `${index + 1}.${extension}`))
  try {
    // Writing is inside the try block, so that the folder goes even when a file can't be written.
    await Promise.all(contents.map((bytes, index) => writeFile(paths[index]!, bytes)))
    // Without await the folder would be removed while the callback still works with its files.
    return await use(...paths)
  } finally {
    await rm(folder, { recursive: true })
  }
}

/** The start page as it is when somebody has looked for a file. */
async function startPage(context: BrowserContext, url: string): Promise<Page> {
  const page = await context.newPage()
  await page.goto(url)
  // Whatever the page still does after its load event gets three seconds, so that it isn't
  // measured along with the document.
  await page.waitForTimeout(3000)
  return page
}

/** From the choice of a file to its first picture, in a tab of its own. */
async function timeToShow(page: Page, path: string, shown: string): Promise<{ milliseconds: number }> {
  // The promise is returned inside an object because evaluateHandle would wait for a bare one, and
  // no file has been chosen yet. This way the call ends as soon as the listener is in place.
  const time = await page.evaluateHandle((query) => {
    // One for each open document.
    const surfaces = () => [...document.querySelector('.harmony-app__documents')!.children]
    // Documents that are open already also match the selector, so only a surface that is new since
    // then counts.
    const known = new Set(surfaces())
    const input = document.querySelector('input[type=file]')!
    const done = new Promise<number>((resolve) => {
      const begin = () => {
        const start = performance.now()
        const look = () => {
          const isThere = surfaces().some((surface) => !known.has(surface) && surface.querySelector(query))
          // The timeout lets the frame in which the element was found go on before the clock is
          // read.
          if (isThere) setTimeout(() => resolve(performance.now() - start))
          else requestAnimationFrame(look)
        }
        look()
      }
      // Capturing starts the clock ahead of listeners to which the event bubbles, so their work is
      // counted.
      input.addEventListener('change', begin, { capture: true, once: true })
    })
    return { done }
  }, shown)
  await page.locator('input[type=file]').first().setInputFiles(path)
  return { milliseconds: await time.evaluate(({ done }) => done) }
}

/**
 * The fields of a Chromium trace event that are read here. The time on the thread's own clock,
 * tdur, is in microseconds and may be absent.
 */
interface TraceEvent {
  readonly name: string
  readonly pid: number
  readonly tid: number
  readonly tdur?: number
  readonly args: { readonly name?: string }
}

/** The longest task of the page's thread by the time that it computed, which other programs don't lengthen. */
async function longestTask(page: Page, work: () => Promise<unknown>): Promise<{ milliseconds: number }> {
  const browser = page.context().browser()!
  // The metadata category brings the events that name the threads, without which no task could be
  // assigned to a page.
  await browser.startTracing(page, { categories: ['toplevel', '__metadata'] })
  await work()
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] }
  // Thread numbers are unique only within a process, so both numbers make the key.
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`
  const isPage = ({ name, args }: TraceEvent) => name === 'thread_name' && args.name === 'CrRendererMain'
  const pages = new Set(traceEvents.filter(isPage).map(threadOf))
  const tasks = traceEvents.filter((event) => event.name.endsWith('RunTask') && pages.has(threadOf(event)))
  // The leading 0 gives 0 instead of -Infinity when no task was found. A tdur of 12,500 becomes
  // 12.5 ms.
  return { milliseconds: Math.max(0, ...tasks.map(({ tdur = 0 }) => tdur / 1000)) }
}

export const benchmarks: PageBenchmarks = {
  'a Word document of 35 pages': (context, url) =>
    withFiles('docx', [largeDocument(700), largeDocument(701)], async (first, second) => {
      // Both documents open in the same page: the first time includes what the editor loads on
      // first use, the second doesn't have to.
      const page = await startPage(context, url)
      const { shown } = kinds['Word, 800 pages']!
      const ofFirst = await timeToShow(page, first!, shown)
      await page.waitForTimeout(2000)
      return { 'the first of a visit': ofFirst, 'the second': await timeToShow(page, second!, shown) }
    }),

  async 'longest task while opening'(context, url) {
    const longest: Record<string, { milliseconds: number }> = {}
    for (const [name, { extension, shown, make }] of Object.entries(kinds)) {
      longest[name] = await withFiles(extension, [make()], async (path) => {
        // The start page is ready before tracing begins, so its own loading isn't among the tasks.
        const page = await startPage(context, url)
        const task = await longestTask(page, async () => {
          await page.locator('input[type=file]').first().setInputFiles(path!)
          await page.locator(shown).first().waitFor({ timeout: 120_000 })
          // The rest of the pages, the picture for the start page and what else follows.
          await page.waitForTimeout(4000)
        })
        await page.close()
        return task
      })
    }
    return longest
  },

  'a workbook of 250,000 rows and 8 columns': (context, url) =>
    withFiles('xlsx', [largeWorkbook(10), largeWorkbook()], async (small, large) => {
      const page = await startPage(context, url)
      // The editor is there by then, as after the first workbook.
      await timeToShow(page, small!, '[role=gridcell]')
      await page.waitForTimeout(2000)
      const whole = await timeToShow(page, large!, '[role=gridcell]')
      await page.close()
      const empty = await startPage(context, url)
      // Replacing the content keeps the address of the page, so the kernel's module is still
      // imported from the same origin.
      await empty.setContent('<input type=file>')
      await empty.locator('input').setInputFiles(large!)
      const kernelAlone = await empty.evaluate(async (address) => {
        const { createKernel } = await import(address)
        const file = document.querySelector('input')!.files![0]!
        // The clock starts after the import: reading the file, creating the kernel and opening the
        // workbook count, loading the module doesn't.
        const start = performance.now()
        const bytes = new Uint8Array(await file.arrayBuffer())
        const kernel = createKernel({ office_host: { office_host_pow: Math.pow } })
        const offset = kernel.office_alloc(bytes.length)
        // The view is made after the allocation, because memory that grows gets a new buffer and
        // leaves older views detached.
        new Uint8Array(kernel.memory.buffer, offset, bytes.length).set(bytes)
        // Anything but 0 ends the benchmark, so that a refusal can't pass for a fast opening.
        if (kernel.office_open_owned(offset, bytes.length) !== 0) throw new Error('The kernel refuses the workbook')
        return performance.now() - start
      }, `${url}assets/xlsx-kernel.js`)
      return { 'opened in the page': whole, 'opened by its kernel alone': { milliseconds: kernelAlone } }
    }),
}
