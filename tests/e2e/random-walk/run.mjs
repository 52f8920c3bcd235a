// npm run walk -- [--seed 1] [--steps 20000] [--first] [--match TEXT] [FILE or NAME…]
// Clicks, drags and types at random in documents and prints what the page reports, with the steps before it. A NAME is
// that of a new document on the start page, such as "Workbook"; without any, all of them are walked through.
// PAGE=http://localhost:5173/ uses a running server (npm run dev names components) instead of a new build. --first stops
// at the first fault, --match counts only those whose text holds TEXT. Exit status 1 when there was one.
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { parseArgs } from 'node:util'
import { chromium } from 'playwright'
import { findChromium } from '../../../tools/chromium.mjs'
import { serveBuiltPage } from '../../../tools/page-server.mjs'
import { walk, withoutPrinting } from './walk.mjs'

const { values: options, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    seed: { type: 'string', default: '1' },
    steps: { type: 'string', default: '20000' },
    first: { type: 'boolean', default: false },
    match: { type: 'string', default: '' },
  },
})
const NEW = ['Document', 'Presentation', 'Workbook', 'Drawing', 'Markdown', 'Picture', 'Handwritten notes']

const server = process.env.PAGE ? { url: process.env.PAGE, close() {} } : await serveBuiltPage({ logLevel: 'silent' })
const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
try {
  for (const source of positionals.length > 0 ? positionals : NEW) await walkThrough(source)
} finally {
  await browser.close()
  await server.close()
}

async function walkThrough(source) {
  const viewport = { width: 1300, height: 850 }
  const permissions = ['clipboard-read', 'clipboard-write']
  const context = await browser.newContext({ viewport, locale: 'en', permissions })
  context.setDefaultTimeout(60_000)
  await context.addInitScript(withoutPrinting)
  const page = await context.newPage()
  const steps = []
  const faults = new Map()
  const note = (text) => {
    const kind = text.replace(/\d+/g, '#').slice(0, 160)
    if (!text.includes(options.match) || faults.has(kind)) return
    faults.set(kind, `step ${steps.length}: ${text}\n    after ${steps.slice(-12).join(' > ')}`)
    if (process.env.VERBOSE) console.log(`  ${faults.get(kind)}`)
  }
  page.on('pageerror', (error) => note(String(error.stack ?? error).slice(0, 900)))
  page.on('console', (message) => message.type() === 'error' && note(message.text().slice(0, 900)))
  page.on('dialog', (dialog) => dialog.dismiss().catch(() => {}))
  await page.goto(server.url)
  if (existsSync(source)) await page.locator('input[type=file]').first().setInputFiles(source)
  else await page.getByRole('button', { name: source }).first().click()
  await page.waitForTimeout(4000)
  const isOver = () => options.first && faults.size > 0
  await walk(page, { seed: Number(options.seed), count: Number(options.steps), steps, isOver }).catch((error) =>
    note(`The page doesn't answer: ${error.message.split('\n')[0]}`),
  )
  await context.close()
  console.log(`${basename(source)}: ${steps.length} steps, ${faults.size} kinds of faults`)
  for (const fault of faults.values()) console.log(`  ${fault}`)
  if (faults.size > 0) process.exitCode = 1
}
