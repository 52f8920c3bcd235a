// npm run look -- FILE [options]: opens a document in the page as a person would, and lays a picture of it beside the
// expected one.
import { readdir, readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, extname, join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { chromium } from 'playwright'
import { findChromium } from './chromium.mjs'
import { expectedPicture } from './look/expected.mjs'
import { serveModules } from './module-page.mjs'
import { serveBuiltPage } from './page-server.mjs'
import { root } from './root.mjs'

const usage = `npm run look -- FILE
  --page 3          the page or slide to show
  --sheet "Sheet2"  the sheet to show
  --width 1280, --height 900, --phone (390 × 844, touch)
  --dark, --language en or zh-CN
  --url ADDRESS     a running server (npm run dev) instead of a new build
  --graphics        only the drawing, by the file's look.ts
  --out PICTURE.png`

const { values: options, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    page: { type: 'string', default: '1' },
    sheet: { type: 'string' },
    width: { type: 'string', default: '1280' },
    height: { type: 'string', default: '900' },
    phone: { type: 'boolean', default: false },
    dark: { type: 'boolean', default: false },
    language: { type: 'string', default: 'en' },
    url: { type: 'string' },
    graphics: { type: 'boolean', default: false },
    out: { type: 'string' },
  },
})
// Exactly one document is looked at per run. This stands before the browser starts, so a wrong
// call ends with nothing to close.
if (positionals.length !== 1) {
  console.log(usage)
  process.exit(1)
}

const file = resolve(positionals[0])
const page = Number(options.page)
/**
 * The file's own ending stays in the name: `plan.docx` gives `plan.docx.look.png`, so it and
 * `plan.pdf` don't overwrite each other's picture.
 */
const out = resolve(options.out ?? join(tmpdir(), `${basename(file)}.look.png`))
const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
try {
  // Both pictures are made at the same time. A failed conversion comes back as a remark and still
  // leaves a picture to lay out, but an error from our own side ends the run, after the browser is
  // closed.
  const [shown, expected] = await Promise.all([
    options.graphics ? showDrawing() : showDocument(),
    expectedPicture(file, page),
  ])
  await layOut([{ source: 'Vornhall', url: `data:image/png;base64,${shown.toString('base64')}` }, expected])
  console.log(out)
} finally {
  await browser.close()
}

async function showDocument() {
  // A server named by `--url` was started elsewhere, so its `close` does nothing and the `finally`
  // below can treat both cases alike.
  const server = options.url ? { url: options.url, close: async () => {} } : await serveBuiltPage()
  try {
    // `--phone` wins over `--width` and `--height`. With its scale of 1.5, the 390 × 844 page
    // gives a picture of 585 × 1266 pixels.
    const size = options.phone ? { width: 390, height: 844 } : { width: +options.width, height: +options.height }
    const context = await browser.newContext({
      viewport: size,
      colorScheme: options.dark ? 'dark' : 'light',
      locale: options.language,
      ...(options.phone && { hasTouch: true, isMobile: true, deviceScaleFactor: 1.5 }),
    })
    const tab = await context.newPage()
    // Listening starts before the page loads, so that errors during its start are told too. They
    // are only printed: the picture is still taken.
    tab.on('pageerror', (error) => console.log(`The page reports: ${error.stack ?? error}`))
    tab.on('console', (message) => {
      if (message.type() === 'error') console.log(`The page reports: ${message.text()}`)
    })
    await tab.goto(server.url)
    await tab.getByRole('main').waitFor()
    await openFile(tab)
    await documentShown(tab)
    // Matches the whole name, as "Sheet1" would otherwise also find "Sheet10".
    if (options.sheet) await tab.getByRole('tab', { name: options.sheet, exact: true }).click()
    if (page > 1) await goToPage(tab)
    // `documentShown` has already waited once; only a change of sheet or page calls for more.
    if (options.sheet || page > 1) await settle(tab)
    return await tab.screenshot()
  } finally {
    await server.close()
  }
}

/**
 * Tries the slide list, then the tabs of a drawing, then elements that carry a page number or
 * index. `count` doesn't wait, so a kind that is absent falls through at once. `nth` and the index
 * start at 0: page 3 is `nth(2)`, number 3 or index 2. Where none fits, the picture shows what is
 * already there.
 */
async function goToPage(tab) {
  const slide = tab.locator('.qrn-kit-pptx-slide-list .qrn-kit-ui-slide-thumbnail').nth(page - 1)
  const target = tab.locator(`[data-page-number="${page}"], [data-page-index="${page - 1}"]`).first()
  const drawn = tab.locator('.qrn-kit-vsdx-editor .qrn-kit-ui-sheet-tabs__tab').nth(page - 1)
  if ((await slide.count()) > 0) await slide.click()
  else if ((await drawn.count()) > 0) await drawn.click()
  else if ((await target.count()) > 0) await target.evaluate((element) => element.scrollIntoView())
  else console.log(`Page ${page} isn't there.`)
}

async function openFile(tab) {
  const input = tab.locator('input[type=file]').first()
  if ((await input.count()) > 0) return input.setInputFiles(file)
  // Without a file input the document is dropped onto `main`. Its bytes travel as base64 because
  // arguments of `evaluate` are serialized; `atob` gives one character per byte.
  const content = (await readFile(file)).toString('base64')
  await tab.evaluate(
    async ([name, base64]) => {
      const bytes = Uint8Array.from(atob(base64), (char) => char.charCodeAt(0))
      const dataTransfer = new DataTransfer()
      dataTransfer.items.add(new File([bytes], name))
      const target = document.querySelector('main')
      // The order of a real drag, with one `dataTransfer` for all three, so that each handler sees
      // the same file.
      for (const type of ['dragenter', 'dragover', 'drop']) {
        target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
      }
    },
    [basename(file), content],
  )
}

/** Until the document stands there: on a busy machine the page is quiet for seconds before it does. */
async function documentShown(tab) {
  const limit = { timeout: 120_000 }
  await tab.locator('.harmony-documents__surface').first().waitFor(limit)
  // The overlay may appear only after the surface does. Waiting for "hidden" also succeeds when
  // there is no overlay yet, so without this pause the next step could pass too early.
  await settle(tab)
  await tab
    .locator('.qrn-kit-ui-loading-overlay[data-state="loading"]')
    .first()
    .waitFor({ state: 'hidden', ...limit })
  await settle(tab)
}

/** Until nothing in the page has changed for a while. */
async function settle(tab) {
  await tab.waitForLoadState('networkidle')
  await tab.evaluate(
    () =>
      new Promise((done) => {
        // May run twice, after the quiet second and at the limit; the second time changes nothing.
        const finish = () => {
          observer.disconnect()
          done()
        }
        // Started before any change, so that a page already at rest is done after one second. Each
        // change starts the second anew: with changes at 0.4 and 0.9 seconds it ends at 1.9.
        let timer = setTimeout(finish, 1000)
        const observer = new MutationObserver(() => {
          clearTimeout(timer)
          timer = setTimeout(finish, 1000)
        })
        observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true })
        // The limit for a page that never stops changing, such as one with a running animation.
        setTimeout(finish, 60_000)
      }),
  )
}

async function showDrawing() {
  const found = (await readdir(join(root, 'src'), { recursive: true }))
    .filter((name) => /(^|[/\\])look\.ts$/.test(name))
    .map((name) => `src/${name.replaceAll('\\', '/')}`)
  const texts = await Promise.all(found.map((name) => readFile(join(root, name), 'utf8')))
  // Other files may be called `look.ts` too; only those that mention the module of the `Drawings`
  // type are built.
  const names = found.filter((_, index) => texts[index].includes('tools/look/drawing'))
  const server = await serveModules(names)
  try {
    const tab = await browser.newPage({
      viewport: { width: +options.width, height: +options.height },
      colorScheme: options.dark ? 'dark' : 'light',
    })
    await tab.goto(server.url)
    const content = (await readFile(file)).toString('base64')
    const ending = extname(file).slice(1).toLowerCase()
    const drawn = await tab.evaluate(
      async ([files, extension, base64, fileName, number]) => {
        // The first module with a drawing for this ending wins. Drawing happens inside the page,
        // since neither functions nor elements can be handed out of it.
        for (const name of files) {
          const draw = (await window.loadModule(name)).drawings[extension]
          if (!draw) continue
          const bytes = Uint8Array.from(atob(base64), (char) => char.charCodeAt(0))
          let result = await draw(bytes, { fileName, page: number })
          if (result instanceof Blob) {
            const picture = new Image()
            picture.src = URL.createObjectURL(result)
            // Without this the screenshot could come before the image is loaded.
            await picture.decode()
            result = picture
          }
          // An element that the drawing put into the page itself stays where it is; appending
          // would move it.
          if (!result.isConnected) document.body.append(result)
          result.setAttribute('data-look', '')
          return true
        }
        return false
      },
      [names, ending, content, basename(file), page],
    )
    if (!drawn) throw new Error(`No look.ts draws "${ending}" files.`)
    return await tab.locator('[data-look]').screenshot()
  } finally {
    await server.close()
  }
}

/** Both pictures side by side, drawings equally wide, with a line that says what each is. */
async function layOut(sides) {
  // The small viewport doesn't limit the result: the body grows with its content, and the
  // screenshot is of the body.
  const sheet = await browser.newPage({ viewport: { width: 100, height: 100 } })
  // The first `></` is the empty caption. A function gives the replacement, so that a `$` in a
  // file name stays a plain character.
  const figure = ({ source, url }) =>
    `<figure><figcaption></figcaption>${url ? `<img src="${url}">` : ''}</figure>`.replace(
      '></',
      () => `>${escape(source)}</`,
    )
  await sheet.setContent(`<style>
    body { display: inline-flex; gap: 16px; margin: 0; padding: 16px; background: #888; font: 13px sans-serif }
    figure { margin: 0 } figcaption { color: #fff; padding-bottom: 8px; white-space: nowrap }
    img { display: block; background: #fff; ${options.graphics ? 'width: 900px' : 'max-width: 1600px'} }
  </style>${sides.map(figure).join('')}`)
  // A side with only a remark has no image, and nothing to wait for.
  await sheet.evaluate(() => Promise.all([...document.images].map((image) => image.decode())))
  await sheet.locator('body').screenshot({ path: out })
}

function escape(text) {
  // `&` goes first; otherwise the `&lt;` made from `<` would become `&amp;lt;`.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}
