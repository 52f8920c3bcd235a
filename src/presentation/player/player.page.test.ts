/*
 * Runs the player in a real browser, because the checks depend on layout, computed styles, running
 * animations, sound and focus. Some tests draw a slide with RenderedSlide and look at the page it
 * makes. Others put a SlideStage on it, ask with showAfter for the state after a number of clicks,
 * and read back which lines can be seen. The rest mount whole views and send them keys, touches
 * and pointers. They share the document's body, which is emptied after each test, while mounted
 * views are unmounted by the tests themselves.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { emf } from '@/graphics/metafile/metafile.fixture'
import { toDataUrl } from '@/ooxml'
import type { PptxDocument, PptxElement, PptxSlide, PptxTextElement } from '../model'
import { createPartSource, deckSlideOptions, PartCache, RenderedSlide } from '../render'
import { openAudience } from './audience'
import PresentationPlayer from './PresentationPlayer.vue'
import PresenterView from './PresenterView.vue'
import { previewSlide } from './preview'
import ShowStage from './ShowStage.vue'
import { SlideShow } from './slide-show'
import { SlideStage } from './stage'

/**
 * Finds no resource for any part. Tests that need a picture or a sound make a cache of their own.
 */
const parts = new PartCache({ loadPartResourceInfo: async () => undefined })
/**
 * Each line of the text becomes a paragraph, which is what `seen` reads back. Boxes share one
 * place, so two of them on a slide lie on top of each other.
 */
const box = (id: string, text: string): PptxTextElement => ({
  type: 'text',
  id,
  x: 100,
  y: 100,
  width: 300,
  height: 80,
  paragraphs: text.split('\n').map((line) => ({ runs: [{ text: line }] })),
})

/**
 * The node has to be in the document: without that there is no layout, nothing counts as visible
 * and no animation runs.
 */
function draw(slide: PptxSlide) {
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides: [slide] }
  const rendered = new RenderedSlide(slide, deckSlideOptions(deck, 0, parts))
  document.body.append(rendered.node)
  return { deck, rendered }
}

// Some tests search the whole document, so what an earlier one drew would be found as well.
afterEach(() => document.body.replaceChildren())

test('an edit draws only the element that it changed', () => {
  const slide: PptxSlide = { id: 's', elements: [box('a', 'First'), box('b', 'Second')] }
  const { rendered } = draw(slide)
  const [first, second] = ['a', 'b'].map((id) => rendered.elementNode(id))
  // A new object for the changed element and the same one for the other, as an edit leaves them.
  const moved = { ...slide.elements[0]!, x: 200 }
  rendered.update({ ...slide, elements: [moved, slide.elements[1]!] })
  expect(rendered.elementNode('b')).toBe(second)
  // A move alone keeps the node and only sets its style. The new width further down needs a new
  // drawing, so there the node is another one.
  expect(rendered.elementNode('a')).toBe(first)
  expect(first!.style.left).toBe('200px')
  rendered.update({ ...slide, elements: [{ ...moved, x: 300, width: 400 }, slide.elements[1]!] })
  expect(rendered.elementNode('b')).toBe(second)
  expect(rendered.elementNode('a')).not.toBe(first)
  expect(rendered.elementNode('a')!.style.left).toBe('300px')
  // The new node must take the place of the old one: behind `second` it would cover it, and the
  // old one must be gone.
  expect([...rendered.node.querySelectorAll('[data-element-id]')]).toEqual([rendered.elementNode('a'), second])
})

test('what can’t be drawn says so, and is drawn once it can be', async () => {
  // Failing to draw is expected here, so whatever is logged about it stays out of the results.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const fillImage = { relId: 'rId9', sourcePath: 'ppt/slides/slide1.xml' }
  // The type doesn't allow a text without paragraphs, hence the cast; it makes the drawing fail.
  const unsound = { ...box('b', ''), paragraphs: undefined } as unknown as PptxTextElement
  const slide: PptxSlide = { id: 's', elements: [{ ...box('a', 'Seen'), fillImage }, unsound] }
  const { rendered } = draw(slide)
  expect(rendered.node.textContent).toContain('Slide 1 failed to render')
  rendered.update({ ...slide, elements: slide.elements.slice(0, 1) })
  // The fill is looked up in `parts`, which finds nothing. Only after that is the message there,
  // in front of the text that could be drawn.
  await rendered.ready()
  expect(rendered.node.textContent).toBe('Image fill unavailableSeen')
  vi.restoreAllMocks()
})

test('the text in the page is the text of the model', () => {
  // A space that doesn't break, a line break and a tab are the characters that a page could easily
  // change or swallow.
  const runs = ['One\u00A0', '\n', '\t', 'two'].map((text) => ({ text }))
  const text: PptxTextElement = { ...box('a', ''), paragraphs: [{ runs, bullet: true, bulletChar: '•' }, { runs: [] }] }
  const { rendered } = draw({ id: 's', elements: [text] })
  const paragraphs = [...rendered.node.querySelectorAll('p')]
  expect(paragraphs.map(({ dataset }) => dataset.paragraphIndex)).toEqual(['0', '1'])
  // The first node is the bullet, which isn't part of the model's text. A line break is an element
  // without text of its own, so it is turned back into its character.
  const content = [...paragraphs[0]!.childNodes]
    .slice(1)
    .map((node) => (node.nodeName === 'BR' ? '\n' : node.textContent))
  expect(content).toEqual(['One\u00A0', '\n', '\t', 'two'])
  // A paragraph without text still takes up a line; an empty element would have no height.
  expect(paragraphs[1]!.offsetHeight).toBeGreaterThan(20)
})

test('a date that follows the calendar is that of today, also on paper', () => {
  // The stored date is only what was shown last; the field type asks for the present one.
  const text = { ...box('a', ''), paragraphs: [{ runs: [{ text: '5/6/2009', fieldType: 'datetime1' }] }] }
  const slide: PptxSlide = { id: 's', elements: [text] }
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides: [slide] }
  // Months count from 0, so 11 is December, and the British locale puts the day first. The fixed
  // day keeps the result the same whenever the test runs.
  const today = { date: new Date(2026, 11, 28), locale: 'en-GB' }
  const options = deckSlideOptions(deck, 0, new PartCache(parts.source, today))
  expect(new RenderedSlide(slide, options).node.textContent).toBe('28/12/2026')
})

test('the bullet before a link is as light as the other text', () => {
  // The colour belongs to the link's run. The bullet has to take the white of the default style
  // instead.
  const runs = [{ text: 'Leaves', color: '#2060C0', hyperlink: 'https://leaves.example/' }]
  const text: PptxTextElement = {
    ...box('a', ''),
    defaultRunStyle: { color: '#FFFFFF' },
    paragraphs: [{ runs, bullet: true }],
  }
  const { rendered } = draw({ id: 's', elements: [text] })
  // The first span directly in the paragraph is the bullet.
  expect(getComputedStyle(rendered.node.querySelector('p > span')!).color).toBe('rgb(255, 255, 255)')
})

/**
 * One click does two things: the second line of `a` comes, as paragraphs count from 0, and `b`
 * leaves with it. So 'One' and 'Leaves' are there before, 'One' and 'Two' afterwards.
 */
const slide: PptxSlide = {
  id: 's',
  elements: [box('a', 'One\nTwo'), box('b', 'Leaves')],
  animations: [
    { id: '1', type: 'animEffect', effect: 'fade', transition: 'in', targetElementId: 'a', nodeType: 'clickEffect', durationMs: 30, targetParagraphs: { start: 1, end: 1 } }, // prettier-ignore
    { id: '2', type: 'animEffect', effect: 'fade', transition: 'out', targetElementId: 'b', nodeType: 'withEffect', durationMs: 30 }, // prettier-ignore
  ],
}
/**
 * The option makes hidden visibility count as unseen, which checkVisibility ignores by default.
 * Opacity isn't looked at, so a line that is still fading in is already seen.
 */
const seen = (node: HTMLElement) =>
  [...node.querySelectorAll('p')]
    .filter((line) => line.checkVisibility({ visibilityProperty: true }))
    .map(({ textContent }) => textContent)

test.each<[string, string | undefined, string]>([
  ['show their own colour where filled cells meet', '#112233', 'rgb(255, 255, 255)'],
  ['leave the slide behind cells without a fill as it is', undefined, 'rgba(0, 0, 0, 0)'],
])('the lines of a table %s', (_, fill, expected) => {
  const line = { width: 1, color: '#FFFFFF' }
  const cell = { text: [{ runs: [] }], borders: { top: line, right: line, bottom: line, left: line } }
  // The first cell is always filled and the second only in the first case. A background on the
  // table would shine through a cell without a fill, so it may have the colour of the lines only
  // when both are filled.
  const cells = ['#112233', fill].map((one) => ({ ...cell, fill: one }))
  const place = { id: 'a', x: 0, y: 0, width: 200, height: 30 }
  const table: PptxElement = { type: 'table', ...place, colWidths: [100, 100], rows: [{ height: 30, cells }] }
  const { rendered } = draw({ id: 's', elements: [table] })
  expect(getComputedStyle(rendered.node.querySelector('table')!).backgroundColor).toBe(expected)
})

test('what comes with a click isn’t there before, and stays; what leaves is gone', async () => {
  const { deck, rendered } = draw(slide)
  const stage = new SlideStage(rendered, slide, deck.slideSize)
  // 0 is the slide before its first click: what will come is hidden, and what will leave is still
  // there.
  stage.showAfter(0)
  expect(seen(rendered.node)).toEqual(['One', 'Leaves'])
  stage.showAfter(1)
  // The fade out takes 30 ms, and 'Leaves' only goes at its end, so this has to wait. Going back
  // below doesn't play anything and is checked at once.
  await expect.poll(() => seen(rendered.node)).toEqual(['One', 'Two'])
  stage.showAfter(0)
  expect(seen(rendered.node)).toEqual(['One', 'Leaves'])
  // A view that comes later shows the result at once.
  const other = draw(slide).rendered
  // The first state that a stage is asked for is shown without playing, so 'Leaves' is gone
  // without waiting.
  new SlideStage(other, slide, deck.slideSize).showAfter(1)
  expect(seen(other.node)).toEqual(['One', 'Two'])
})

test('what is only there until the next click is gone then, and comes back with the step before', async () => {
  // `withNextClick` keeps each box until the click after its own.
  const animations = ['a', 'b'].map((targetElementId) => ({ id: targetElementId, type: 'animEffect', presetClass: 'entr', effect: 'fade', targetElementId, nodeType: 'clickEffect', durationMs: 30, afterwards: { withNextClick: true } })) // prettier-ignore
  const steps: PptxSlide = { id: 's', elements: [box('a', 'First'), box('b', 'Second')], animations }
  const { deck, rendered } = draw(steps)
  const stage = new SlideStage(rendered, steps, deck.slideSize)
  const shown = []
  // The last step goes backwards: 'First' has to return although it had been hidden by the second
  // click.
  for (const clicks of [0, 1, 2, 1]) {
    stage.showAfter(clicks)
    // `finished` rejects when an animation is cancelled, which may happen between steps and isn't
    // a failure here.
    await Promise.all(rendered.node.getAnimations({ subtree: true }).map(({ finished }) => finished.catch(() => {})))
    shown.push(seen(rendered.node))
  }
  expect(shown).toEqual([[], ['First'], ['Second'], ['First']])
})

test('what hides after its effect is there when a quick click brings it back', async () => {
  const comes = { type: 'animEffect', presetClass: 'entr', effect: 'fade', targetElementId: 'a', nodeType: 'clickEffect', durationMs: 30 } // prettier-ignore
  const animations = [{ ...comes, id: '1', afterwards: {} }, { ...comes, id: '2' }] // prettier-ignore
  const steps: PptxSlide = { id: 's', elements: [box('a', 'First')], animations }
  const { deck, rendered } = draw(steps)
  const stage = new SlideStage(rendered, steps, deck.slideSize)
  // The steps follow each other without a pause, so the second click comes while the first effect,
  // with its 30 ms, is still running.
  for (const clicks of [0, 1, 2]) stage.showAfter(clicks)
  // Longer than both effects, so that a hiding left over from the first click would have happened
  // by now.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(seen(rendered.node)).toEqual(['First'])
})

test('what repeats until the next click stops with it, and other things go on', () => {
  // Both boxes pulse without end, but only `a` has a condition that ends it with the next click.
  const animations = ['a', 'b'].map((targetElementId) => ({ id: targetElementId, type: 'animEffect', presetClass: 'emph', effect: 'pulse', targetElementId, nodeType: 'withEffect', repeatCount: 'indefinite' as const, ...(targetElementId === 'a' && { endConditions: [{ event: 'onNext' }] }) })) // prettier-ignore
  const next = { id: 'c', type: 'animEffect', presetClass: 'emph', effect: 'spin', targetElementId: 'a', nodeType: 'clickEffect' } // prettier-ignore
  const steps: PptxSlide = { id: 's', elements: [box('a', 'First'), box('b', 'Second')], animations: [...animations, next] } // prettier-ignore
  const { deck, rendered } = draw(steps)
  const stage = new SlideStage(rendered, steps, deck.slideSize)
  // The endless repetition tells the pulse from the spin that the click starts on the same
  // element.
  const pulsing = () =>
    ['a', 'b'].filter((id) =>
      rendered
        .elementNode(id)!
        .getAnimations()
        .some(({ effect }) => effect!.getTiming().iterations === Infinity),
    )
  // The comma expression moves the stage first and then reads it, so each entry belongs to its
  // number of clicks.
  const shown = [0, 1].map((clicks) => (stage.showAfter(clicks), pulsing()))
  expect(shown).toEqual([['a', 'b'], ['b']])
})

test('a line wipes in, and stays with the next click', async () => {
  // The box of this line has no height, while its stroke is 6 wide: a clip measured by the box
  // alone would cut the stroke away. It runs from 100 to 400 across the slide.
  const line: PptxElement = { type: 'shape', id: 'l', shapeType: 'line', x: 100, y: 50, width: 300, height: 0, line: { color: '#FF0000', width: 6 } } // prettier-ignore
  const animations = ['l', 'b'].map((targetElementId) => ({ id: targetElementId, type: 'animEffect', presetClass: 'entr', effect: 'wipe(left)', targetElementId, nodeType: 'clickEffect', durationMs: 60 })) // prettier-ignore
  const steps: PptxSlide = { id: 's', elements: [line, box('b', 'Two')], animations }
  const { deck, rendered } = draw(steps)
  const stage = new SlideStage(rendered, steps, deck.slideSize)
  const { left, top } = rendered.node.getBoundingClientRect()
  // elementFromPoint passes over what a clip path cuts off, so it tells how far the wipe has come.
  const isSeen = (x: number) => rendered.elementNode('l')!.contains(document.elementFromPoint(left + x, top + 50))
  stage.showAfter(0)
  expect(isSeen(150)).toBe(false)
  stage.showAfter(1)
  // Stopped at 30 of 60 ms, the even wipe has reached the middle of the line at 250: the point at
  // 150 shows and the one at 350 doesn't.
  for (const played of rendered.node.getAnimations({ subtree: true })) {
    played.pause()
    played.currentTime = 30
  }
  expect([150, 350].map(isSeen)).toEqual([true, false])
  for (const played of rendered.node.getAnimations({ subtree: true })) played.play()
  await expect.poll(() => isSeen(350)).toBe(true)
  // The next step should meet a wipe that is completely over.
  await expect.poll(() => rendered.node.getAnimations({ subtree: true })).toEqual([])
  stage.showAfter(2)
  // A clip that stayed after the wipe would keep cutting whatever lies outside the box.
  expect(getComputedStyle(rendered.elementNode('l')!).clipPath).toBe('none')
})

test('a diagram comes shape by shape', () => {
  // The id serves as text too, so `seen` names the shapes that are there.
  const shapes = ['{1}', '{2}'].map((diagramShapeId) => ({ ...box(diagramShapeId, diagramShapeId), diagramShapeId }))
  // Every animation aims at the whole diagram; `targetPart` picks the shape within it.
  const animations = shapes.map(({ diagramShapeId }, at) => ({
    id: String(at),
    type: 'animEffect',
    presetClass: 'entr',
    effect: 'fade',
    targetElementId: 'd',
    nodeType: 'clickEffect',
    targetPart: { diagramShapeId },
  }))
  const diagram = { ...box('d', ''), type: 'diagram', diagramDrawingElements: shapes } as const
  const steps: PptxSlide = { id: 's', elements: [diagram], animations }
  const { deck, rendered } = draw(steps)
  const stage = new SlideStage(rendered, steps, deck.slideSize)
  // No waiting is needed: a shape counts as seen from the start of its fade.
  const shown = [0, 1, 2].map((clicks) => (stage.showAfter(clicks), seen(rendered.node)))
  expect(shown).toEqual([[], ['{1}'], ['{1}', '{2}']])
})

test('a preview leaves the slide as it was', async () => {
  const { deck, rendered } = draw(slide)
  // Played as a show, this slide would begin without 'Two' and end without 'Leaves'. Once the
  // preview is over, neither may be left hidden.
  await previewSlide(rendered, slide, deck.slideSize).finished
  expect(seen(rendered.node)).toEqual(['One', 'Two', 'Leaves'])
})

test('letters come one after the other, and the text is whole again afterwards', async () => {
  const text = box('a', 'Two words')
  // The negative indent makes the first line hang, which is easily lost when the text is cut into
  // pieces.
  const letters: PptxSlide = {
    id: 's',
    elements: [{ ...text, paragraphs: [{ ...text.paragraphs![0]!, marginLeft: 30, indent: -30 }] }],
    animations: [
      { id: '1', type: 'animEffect', effect: 'fly(bottom)', transition: 'in', targetElementId: 'a', nodeType: 'clickEffect', durationMs: 40, iteration: { by: 'letter', intervalMs: 20 } }, // prettier-ignore
    ],
  }
  const { deck, rendered } = draw(letters)
  const before = rendered.node.innerHTML
  // Measured while the text is whole, to compare it with the last letter once it stands alone.
  const end = rendered.node.querySelector('p span')!.getBoundingClientRect().right
  const stage = new SlideStage(rendered, letters, deck.slideSize)
  // The space doesn't count: of the 8 letters the last starts after 7 gaps of 20 ms and takes 40
  // ms, which ends at 180.
  expect(stage.timeline.clicks[0]![0]!.endMs).toBe(7 * 20 + 40)
  stage.showAfter(0)
  expect(seen(rendered.node)).toEqual([])
  stage.showAfter(1)
  const pieces = [...rendered.node.querySelectorAll('p span span span')]
  expect(pieces.map(({ textContent }) => textContent).join('')).toBe('Twowords')
  // Cutting up may move the end of the text by less than 3px, so that it doesn't visibly jump.
  expect(Math.abs(pieces.at(-1)!.getBoundingClientRect().right - end)).toBeLessThan(3)
  // Removing the last style may leave an empty attribute, which makes no difference and is taken
  // out on both sides.
  await expect.poll(() => rendered.node.innerHTML.replaceAll(' style=""', '')).toBe(before.replaceAll(' style=""', ''))
  expect(seen(rendered.node)).toEqual(['Two words'])
})

test('one vector picture is shown wherever slides have it, also where it was pasted', async () => {
  const bytes = emf()
  const info = { path: 'ppt/media/image1.emf', contentType: 'image/x-emf', browserSupportedImage: false }
  // Cut off after 60 bytes, so this picture can't be drawn, and its own path lets the message name
  // it.
  const damaged = { info: { ...info, path: 'ppt/media/image2.emf' }, bytes: bytes.subarray(0, 60) }
  const own = new PartCache(createPartSource(({ relId }) => (relId === 'rId2' ? damaged : { info, bytes }) as never))
  const place = { x: 0, y: 0, width: 90, height: 90 }
  const picture = (id: string, more: object) => ({ type: 'image', id, ...place, ...more }) as PptxElement
  // The first two are the same file reached from different slides, the third carries its bytes in
  // its address, and the last one is damaged.
  const elements = [
    picture('a', { relId: 'rId1', sourcePath: 'ppt/slides/slide1.xml' }),
    picture('b', { relId: 'rId1', sourcePath: 'ppt/slides/slide2.xml' }),
    picture('c', { src: toDataUrl(bytes, 'image/x-emf') }),
    picture('d', { relId: 'rId2', sourcePath: 'ppt/slides/slide1.xml' }),
  ]
  const slide: PptxSlide = { id: 's', elements }
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides: [slide] }
  const rendered = new RenderedSlide(slide, deckSlideOptions(deck, 0, own))
  document.body.append(rendered.node)
  // An image has a natural width only after its picture was loaded and decoded, so an empty or
  // broken one isn't counted.
  const shown = () => [...rendered.node.querySelectorAll('img')].filter(({ naturalWidth }) => naturalWidth > 0).length
  await expect.poll(shown).toBe(3)
  await expect.poll(() => rendered.node.textContent).toBe('Image format unsupportedimage/x-emf · image2.emf')
})

test('of a sound only what is left plays, also when it plays again', () => {
  const place = { x: 0, y: 0, width: 90, height: 90 }
  const src = 'data:audio/wav;base64,UklGRg=='
  // Both trims are positions in the sound here: it plays from 0.5 to 0.9 seconds.
  const sound = { type: 'media', id: 'a', kind: 'audio', src, trimStartMs: 500, trimEndMs: 900, ...place }
  const player = draw({ id: 's', elements: [sound as PptxElement] }).rendered.node.querySelector('audio')!
  const pause = vi.spyOn(player, 'pause')
  // Puts the player somewhere, lets the event happen and returns where it stands after that.
  const after = (event: string, second: number) => {
    player.currentTime = second
    player.dispatchEvent(new Event(event))
    return player.currentTime
  }
  // Playing from before the beginning moves to 0.5, a position within the part stays, and one at
  // the end starts over.
  expect([after('play', 0), after('play', 0.7), after('play', 0.9)]).toEqual([0.5, 0.7, 0.5])
  after('timeupdate', 0.95)
  expect(pause).toHaveBeenCalledOnce()
  player.loop = true
  // A loop goes back to the beginning of the part instead of pausing, also when the browser itself
  // has jumped to 0.
  expect([after('timeupdate', 0.95), after('timeupdate', 0)]).toEqual([0.5, 0.5])
})

test('a film that nobody has seen yet begins by itself, and the presenter’s click stops it for the audience', async () => {
  // A header of 44 bytes and ten seconds of silence: 80,000 samples of one byte at 8000 a second,
  // where 128 is the middle. It is long enough to be still playing when it is checked.
  const samples = new Uint8Array(44 + 80_000).fill(128)
  const header = new DataView(samples.buffer)
  const write = (at: number, text: string) => samples.set(new TextEncoder().encode(text), at)
  write(0, 'RIFF')
  write(8, 'WAVEfmt ')
  write(36, 'data')
  // Numbers are little-endian. At 20 and 32 one write fills two fields of 16 bits: 0x1_0001 is a 1
  // and another 1, 0x8_0001 is a 1 followed by an 8.
  const fields = [[4, 80_036], [16, 16], [20, 0x1_0001], [24, 8000], [28, 8000], [32, 0x8_0001], [40, 80_000]] // prettier-ignore
  for (const [at, value] of fields) header.setUint32(at!, value!, true)
  const url = URL.createObjectURL(new Blob([samples], { type: 'audio/wav' }))
  // The file arrives 50 ms later, so the command to play comes before there is a player and has to
  // wait for it.
  const late = new PartCache({
    loadPartResourceInfo: () => new Promise((resolve) => setTimeout(() => resolve({ url }), 50)),
  })
  const place = { x: 0, y: 0, width: 90, height: 90 }
  const media = { type: 'media', kind: 'audio', id: 'm', relId: 'rId1', sourcePath: 'a', ...place } as PptxElement
  // 'afterEffect' makes it begin with the slide, without a click.
  const animations = [{ id: '1', type: 'cmd', command: 'playFrom(0.0)', targetElementId: 'm', nodeType: 'afterEffect' }]
  const slides: PptxSlide[] = [{ id: 's', elements: [media], animations }]
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides }
  // Browsers let sounds begin only after that.
  await userEvent.keyboard('a')
  // One show for both views: what happens in one of them has to reach the other through it.
  const show = new SlideShow({ deck, onEnd: () => {} })
  const views = [true, false].map((isSilent) =>
    mount(ShowStage, { props: { show, deck, parts: late, isSilent }, attachTo: document.body }),
  )
  const players = () => [...document.querySelectorAll('audio')].map(({ paused }) => (paused ? 'waits' : 'plays'))
  await expect.poll(players).toEqual(['plays', 'plays'])
  // This finds the element in the first view, the silent one. The click must pause both players
  // and, as the position shows, not go to the next slide.
  document.querySelector<HTMLElement>('[data-element-id]')!.click()
  await expect.poll(players).toEqual(['waits', 'waits'])
  expect(show.state.position).toBe(0)
  for (const view of views) view.unmount()
})

test('on phones swipes go on, and taps bring the controls', async () => {
  const deck: PptxDocument = {
    id: 'deck',
    version: 1,
    slideSize: { width: 960, height: 540 },
    slides: ['First', 'Second', 'Third'].map((text) => ({ id: text, elements: [box('a', text)] })),
  }
  const player = mount(PresentationPlayer, { props: { deck, parts, isPhone: true }, attachTo: document.body })
  const at = (selector: string) => document.querySelector<HTMLElement>(selector)!
  const touch = (type: 'touchstart' | 'touchend', clientX: number) => {
    // The stage gets real touch events. When the finger lifts, it is no longer among `touches`,
    // only among the changed ones.
    const finger = new Touch({ identifier: 1, target: at('.vornhall-show-stage'), clientX, clientY: 99 })
    const fingers = { changedTouches: [finger], touches: type === 'touchstart' ? [finger] : [] }
    finger.target.dispatchEvent(new TouchEvent(type, { bubbles: true, ...fingers }))
  }
  await vi.waitFor(() => expect(at('.vornhall-show-stage').textContent).toContain('First'))
  // A tap brings the controls and leaves the show on its slide, so only the first slide has been
  // reported.
  at('.vornhall-show-stage').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  at('.vornhall-show-stage').click()
  await vi.waitFor(() => expect(at('.vornhall-player__controls').checkVisibility()).toBe(true))
  expect(player.emitted('slide')).toEqual([[0]])
  // The finger moves 80px to the left, which goes on by one slide.
  touch('touchstart', 200)
  touch('touchend', 120)
  expect(player.emitted('slide')).toEqual([[0], [1]])
  player.unmount()
})

test('an enlarged slide that is dragged stays, and a click goes on', async () => {
  const slides = ['First', 'Second'].map((text) => ({ id: text, elements: [box('a', text)] }))
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides }
  const player = mount(PresentationPlayer, { props: { deck, parts }, attachTo: document.body })
  const stage = () => document.querySelector<HTMLElement>('.vornhall-show-stage__frame')!
  await vi.waitFor(() => expect(stage().textContent).toContain('First'))
  player.vm.show.toggleZoom()
  // The press is at 100 both times. A click at 200 ends a drag of 100px and changes nothing; one
  // at 100 hasn't moved and goes on. The emitted list keeps the first slide, so it grows by one.
  for (const clientX of [200, 100]) {
    stage().dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX: 100 }))
    stage().dispatchEvent(new MouseEvent('click', { bubbles: true, clientX }))
    expect(player.emitted('slide')).toEqual(clientX === 200 ? [[0]] : [[0], [1]])
  }
  player.unmount()
})

test('dark slides end between two pixels, without a light line beside them', async () => {
  const deck: PptxDocument = {
    id: 'deck',
    version: 1,
    slideSize: { width: 960, height: 540 },
    slides: [{ id: 's', elements: [], background: '#000000' }],
  }
  const player = mount(PresentationPlayer, { props: { deck, parts }, attachTo: document.body })
  const at = (selector: string) => document.querySelector<HTMLElement>(selector)!
  await expect.poll(() => at('.vornhall-show-stage .qrn-kit-pptx-slide')).toBeTruthy()
  // The width decides the scale: 402 wide gives a height of 226.125, which centred in 398 would
  // run from 85.94 to 312.06. On whole pixels that is 86 to 312, so no edge is half covered.
  Object.assign(at('.vornhall-show-stage').style, { width: '402px', height: '398px' })
  const edges = () => {
    const { top, bottom, left, right } = at('.vornhall-show-stage .qrn-kit-pptx-slide').getBoundingClientRect()
    return [top, bottom, left, right].map((edge) => Number(edge.toFixed(3)))
  }
  await expect.poll(edges).toEqual([86, 312, 0, 402])
  player.unmount()
})

test('quick ink keeps its curves and dots, and arrows choose among all slides', async () => {
  const slides: PptxSlide[] = ['One', 'Two', 'Three'].map((text) => ({ id: text, elements: [box('a', text)] }))
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides }
  const wrapper = mount(PresentationPlayer, { attachTo: document.body, props: { deck, parts } })
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
  await expect.poll(() => find('.vornhall-show-stage__slides')?.textContent).toContain('One')
  await userEvent.keyboard('{Control>}p{/Control}')
  const frame = find('.vornhall-show-stage__frame')
  // The browser refuses to capture a pointer that no real device has, and these events are made
  // up.
  frame.setPointerCapture = () => {}
  const { left, top } = frame.getBoundingClientRect()
  const event = (type: string, x: number, more = {}) =>
    new PointerEvent(type, { pointerId: 1, clientX: left + x, clientY: top + x, bubbles: true, ...more })
  frame.dispatchEvent(event('pointerdown', 10))
  // One move carries the three positions that the browser merged into it, as it does when the pen
  // is quick.
  frame.dispatchEvent(event('pointermove', 40, { coalescedEvents: [20, 30, 40].map((x) => event('pointermove', x)) }))
  frame.dispatchEvent(event('pointerup', 40))
  frame.dispatchEvent(event('pointerdown', 60))
  frame.dispatchEvent(event('pointerup', 60))
  const ink = () => [...document.querySelectorAll('polyline')].map((line) => line.getAttribute('points')!.split(' '))
  // With only the last position of the move there would be 3 points instead of 5. The dot has 2,
  // since a polyline with a single point draws nothing.
  await expect.poll(() => ink().map(({ length }) => length)).toEqual([5, 2])

  // From the first slide in the overview two arrows reach the third, and Enter goes there.
  await userEvent.keyboard('g{ArrowRight}{ArrowRight}{Enter}')
  await expect.poll(() => find('.vornhall-show-stage__slides').textContent).toContain('Three')
  await userEvent.keyboard('{ArrowLeft}')
  await expect.poll(() => find('.vornhall-show-stage__slides').textContent).toContain('Two')
  wrapper.unmount()
})

test('Tab stays in the show, each slide is said, and the page behind comes back', async () => {
  // Stands for the page behind the show; it must not get the focus while the show runs.
  const behind = document.body.appendChild(document.createElement('button'))
  const title = { ...box('a', 'Tides'), placeholder: { type: 'title' } } as PptxTextElement
  const slides: PptxSlide[] = [
    { id: 's', elements: [] },
    { id: 't', elements: [title] },
  ]
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides }
  const player = mount(PresentationPlayer, { props: { deck, parts }, attachTo: document.body })
  const said = () => document.querySelector('body > [aria-live]')?.textContent
  await expect.poll(said).toBe('Slide 1 of 2')
  // Without a hold on the focus, Tab could end on the button behind.
  await userEvent.keyboard('{Tab}{Tab}')
  await expect.poll(() => document.activeElement?.closest('.vornhall-player__controls')).not.toBeNull()
  await userEvent.keyboard('{ArrowRight}')
  // The title is said after the number, but only on a slide that has one.
  await expect.poll(said).toBe('Slide 2 of 2: Tides')
  behind.focus()
  expect(document.activeElement).not.toBe(behind)
  player.unmount()
  // Once the show is gone, the same call works again, so the page behind was given back.
  behind.focus()
  expect(document.activeElement).toBe(behind)
})

test('the presenter sees the notes of every slide from their beginning', async () => {
  // Enough paragraphs to scroll. Both slides have the same notes, so the text itself gives no
  // reason to start at the top again.
  const notes = Array.from({ length: 99 }, () => ({ runs: [{ text: 'Ask who has rowed before.' }] }))
  const slides = ['s', 't'].map((id): PptxSlide => ({ id, elements: [], notes }))
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides }
  const show = new SlideShow({ deck, onEnd: () => {} })
  const view = mount(PresenterView, {
    props: { show, deck, parts, isAudienceConnected: true },
    attachTo: document.body,
  })
  const text = () => document.querySelector('.vornhall-presenter__notes')!
  text().scrollTo(0, 200)
  // Makes sure that there was something to scroll, or the 0 below would prove nothing.
  expect(text().scrollTop).toBe(200)
  show.next()
  await view.vm.$nextTick()
  expect(text().scrollTop).toBe(0)
  view.unmount()
})

test('the audience’s window has the lines of a text below each other', async () => {
  // A frame stands in for the window: it has a document of its own, to which the styles of this
  // page don't reach.
  const frame = document.body.appendChild(document.createElement('iframe'))
  const host = { openAudienceWindow: () => ({ document: frame.contentDocument! }) }
  const audience = (await openAudience('Show', host, () => {}))!
  audience.root.append(draw({ id: 's', elements: [box('a', 'First\nSecond')] }).rendered.node)
  const [first, second] = Array.from(audience.root.querySelectorAll('p'), (line) => line.getBoundingClientRect())
  // Lines without any height would pass the comparison below, so they must have one first.
  expect(first!.height).toBeGreaterThan(10)
  expect(second!.top).toBeGreaterThanOrEqual(first!.bottom)
})

test('the audience’s window draws its texts again when their font arrives', async () => {
  const frame = document.body.appendChild(document.createElement('iframe'))
  const page = frame.contentDocument!
  const audience = (await openAudience('Show', { openAudienceWindow: () => ({ document: page }) }, () => {}))!
  // Fonts belong to a document, so the audience's page needs its own entry for this one.
  await expect.poll(() => Array.from(page.fonts, ({ family }) => family)).toContain('Gelasio')
  const line = page.createElement('span')
  line.style.fontFamily = 'Gelasio, monospace'
  // Many narrow letters: in the monospace fallback they are as wide as the others, so the line
  // changes its width clearly when the font arrives.
  line.textContent = 'immillimetre'
  audience.root.append(line)
  // Has to be measured while the fallback is still in use.
  const before = line.getBoundingClientRect().width
  await expect.poll(() => line.getBoundingClientRect().width).not.toBe(before)
})
