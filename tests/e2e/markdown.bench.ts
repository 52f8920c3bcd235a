/*
 * Measures how soon a Markdown text of about ten million characters is shown, and how long a key
 * takes in it. A tiny file goes first, then the long one is timed from the input's change event to
 * the first heading in the source and in the preview. After a rest, 28 letters are inserted one by
 * one and timed inside the page.
 */
import type { PageBenchmarks } from '../../tools/bench/benchmark'

const chapter = (index: number) => `## Chapter ${index}

Some **bold** and *quiet* words with a [link](https://example.com/${index}), then \`code\` and 中文。

- one
- two
  1. deeper

| a | b |
|---|--:|
| ${index} | 2 |

`
/**
 * Mostly a fraction, which Array.from cuts down to a whole number of chapters.
 */
const chapters = 10_000_000 / chapter(12_345).length

export const benchmarks: PageBenchmarks = {
  async 'Markdown of 10 MB'(context, url) {
    const page = await context.newPage()
    await page.goto(url)
    const text = Array.from({ length: chapters }, (_, index) => chapter(index)).join('')
    const file = { name: 'long.md', mimeType: 'text/markdown', buffer: Buffer.from(text) }
    // The editor's module is loaded by then, as after the first document.
    await page
      .locator('input[type=file]')
      .first()
      .setInputFiles({ ...file, buffer: Buffer.from('short') })
    await page.locator('.cm-line').getByText('short').waitFor()

    // Not awaited yet: the listener has to be there before the file is set, and the promise
    // settles with the change event. Capturing reads the clock before bubbling handlers begin
    // their work.
    const started = page.evaluate(() => {
      const input = document.querySelector('input[type=file]')!
      return new Promise<number>((done) => {
        input.addEventListener('change', () => done(performance.now()), { capture: true, once: true })
      })
    })
    await page.locator('input[type=file]').first().setInputFiles(file)
    const start = await started
    // Both moments come from the page's own clock, as the start does. The waits follow each other,
    // so the preview's time is never below the source's.
    const [source, preview] = await page.evaluate(async () => {
      const until = async (query: string) => {
        const isShown = () =>
          [...document.querySelectorAll(query)].some(
            (found) => found.checkVisibility() && found.textContent!.trim() === 'Chapter 0',
          )
        while (!isShown()) await new Promise(requestAnimationFrame)
        return performance.now()
      }
      return [await until('.qrn-kit-ui-markdown-source--heading'), await until('article h2')]
    })

    // The rest of the document is read beside the page; then the editor is at rest.
    await page.waitForTimeout(15_000)
    const keys = await page.evaluate(async () => {
      const text = [...document.querySelectorAll<HTMLElement>('.cm-content')].find((found) => found.checkVisibility())!
      text.focus()
      const times: number[] = []
      for (const letter of 'a quick brown fox jumps over') {
        const begun = performance.now()
        document.execCommand('insertText', false, letter)
        // Layout and styles are part of what the next frame has to wait for.
        text.getBoundingClientRect()
        times.push(performance.now() - begun)
        await new Promise((resolve) => setTimeout(resolve, 60))
      }
      // Sorted upwards, so index 14 of the 28 is taken as the median and the last one is the
      // slowest.
      return times.sort((a, b) => a - b)
    })
    return {
      'source shown': { milliseconds: source! - start },
      'preview shown': { milliseconds: preview! - start },
      'a key': { milliseconds: keys[Math.floor(keys.length / 2)]! },
      'the slowest key of 28': { milliseconds: keys.at(-1)! },
    }
  },
}
