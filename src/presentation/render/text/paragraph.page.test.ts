/*
 * Renders paragraphs into a real page and measures the boxes that the browser lays out, so these
 * tests need a browser and the imported stylesheet. Each attaches a container to the body,
 * measures it and then removes it, since detached nodes have no boxes. The slide context is cast
 * from an object that holds just the document; a renderer that reads more of it for these runs
 * would find undefined.
 */
import { expect, test } from 'vitest'
import type { SlideContext } from '../rendering'
import '../slide.css'
import { renderParagraphs } from './paragraph'

test('lines of a given height take no notice of a line break, letter or bullet of another size', () => {
  const tops = (breakSize: number, lastSize: number, bullet = false) => {
    const node = document.body.appendChild(document.createElement('div'))
    const runs = [
      { text: 'Flour', fontSize: 9 },
      { text: '\n', fontSize: breakSize },
      { text: 'Water', fontSize: 9 },
      { text: '\n', fontSize: 9 },
      { text: 'Salt', fontSize: 9 },
      { text: '!', fontSize: lastSize },
    ]
    // Ten points are 13.3 pixels, less than the 24 pixels of an 18 point break, so a break that
    // counted would push the later lines down.
    renderParagraphs({ document } as SlideContext, node, [{ runs, bullet, lineSpacing: { unit: 'pt', value: 10 } }])
    const from = node.getBoundingClientRect().top
    const found = Array.from(node.querySelectorAll('span')).map((span) =>
      Math.round(span.getBoundingClientRect().top - from),
    )
    const { height } = node.getBoundingClientRect()
    node.remove()
    return { found, height }
  }
  const usual = tops(9, 9)
  expect(tops(18, 9)).toEqual(usual)
  // The larger sign's own box has another top, so the height alone is compared.
  expect(tops(9, 12).height).toBe(usual.height)
  // A bullet adds spans of its own to the tops found, which leaves the height to compare here too.
  expect(tops(9, 9, true).height).toBe(usual.height)
})

test('a web address that is longer than its line begins beside its bullet', () => {
  const node = document.body.appendChild(document.createElement('div'))
  node.className = 'qrn-kit-pptx-text'
  node.style.width = '200px'
  const runs = [{ text: `https://example.org/${'harbour'.repeat(9)}`, fontSize: 18 }]
  renderParagraphs({ document } as SlideContext, node, [{ runs, bullet: true, marginLeft: 30, indent: -30 }])
  // The address wraps into several boxes; the first is its part on the first line.
  const [bullet, address] = Array.from(node.querySelectorAll('p > span'), (one) => one.getClientRects()[0]!)
  expect(address!.top).toBeLessThan(bullet!.bottom)
  // Beside the 30 pixel bullet 170 pixels remain, so a few stray letters there would not pass.
  expect(address!.width).toBeGreaterThan(100)
  node.remove()
})

test('the caret of an empty list item stands where its letters will be', () => {
  const lefts = ['', 'Tide'].map((text) => {
    const node = document.body.appendChild(document.createElement('div'))
    node.className = 'qrn-kit-pptx-text'
    const runs = text ? [{ text, fontSize: 18 }] : []
    renderParagraphs({ document } as SlideContext, node, [{ runs, bullet: true, marginLeft: 30, indent: -30 }])
    // The last child is the placeholder break in the empty item and the span of letters in the
    // other. Both should begin 30 pixels in, one without a hanging indent, the other behind a
    // bullet that fills it.
    const { left } = node.querySelector('p')!.lastElementChild!.getBoundingClientRect()
    node.remove()
    return Math.round(left)
  })
  expect(lefts[0]).toBe(lefts[1])
})

test('a line may end between a closing bracket and a plus', () => {
  const node = document.body.appendChild(document.createElement('div'))
  node.style.width = '150px'
  renderParagraphs({ document } as SlideContext, node, [
    { runs: [{ text: 'Bevel(Circle)+Shadow(Outer)', fontSize: 12 }] },
  ])
  // An inline span has a box for each line it touches, so distinct tops count the lines.
  const lines = new Set(Array.from(node.querySelector('p > span')!.getClientRects(), ({ top }) => top))
  expect([lines.size, node.textContent]).toEqual([2, 'Bevel(Circle)+Shadow(Outer)'])
  node.remove()
})

test('letters stand on the same line whichever of its measures the browser takes from a font', async () => {
  // Fixed measures under the name Calibri keep the result independent of the fonts installed.
  const face = new FontFace('Calibri', 'local("Liberation Sans"), local("Arial")', {
    ascentOverride: '75%',
    descentOverride: '25%',
  })
  document.fonts.add(await face.load())
  const node = document.body.appendChild(document.createElement('div'))
  node.className = 'qrn-kit-pptx-slide'
  const runs = [{ text: 'Tide', fontFamily: 'Calibri', fontSize: 75 }]
  renderParagraphs({ document } as SlideContext, node, [{ runs }])
  // An empty inline block stands with its bottom edge on the baseline, which makes the baseline
  // measurable.
  const foot = document.createElement('span')
  foot.style.cssText = 'display: inline-block; height: 1px'
  node.querySelector('p')!.append(foot)
  const baseline = foot.getBoundingClientRect().bottom - node.getBoundingClientRect().top
  // 100 pixels high, of which Calibri keeps 22 % of its line below the letters.
  expect(baseline).toBeCloseTo((120 * 0.952) / 1.221, 0)
  node.remove()
  // Document fonts outlive the node, and later tests would otherwise draw with this face.
  document.fonts.delete(face)
})

test('signs around English words stand where they were written among Hebrew ones', () => {
  const node = document.body.appendChild(document.createElement('div'))
  const written = [
    ['he-IL', 'או '],
    ['en-US', 'exec()'],
    ['he-IL', ' או '],
    ['en-US', 'IoT'],
    ['en-US', '++'],
    ['he-IL', ' גם'],
  ]
  const runs = written.map(([language, text]) => ({ text: text!, language, fontSize: 18 }))
  renderParagraphs({ document } as SlideContext, node, [{ runs, rtl: true }])
  const leftOf = (run: number, from: number) => {
    const range = document.createRange()
    // Range offsets count characters only inside a text node, hence the first child. Runs here
    // have no bullet or link, so their spans match the list by index.
    const text = node.querySelectorAll('p > span')[run]!.firstChild!
    range.setStart(text, from)
    range.setEnd(text, from + 1)
    return range.getBoundingClientRect().left
  }
  // The opening bracket must lie to the right of the "c", and below the first plus to the right of
  // the "T", as in English reading order.
  expect(leftOf(1, 4)).toBeGreaterThan(leftOf(1, 3))
  expect(leftOf(4, 0)).toBeGreaterThan(leftOf(3, 2))
  node.remove()
})
