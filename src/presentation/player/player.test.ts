/*
 * Checks the playing side of presentations with small hand-made data: the timing of animations,
 * the frames of effects and slide transitions, the course of a show, and input by keys and
 * pointers. Most cases hand plain objects to one function and compare its result. The show cases
 * build a fresh SlideShow each, drive it through its methods and read its state or the events it
 * reported. One of them also runs on a fake clock, which has to be given back at the end.
 */
import { describe, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { PptxAnimation, PptxDocument } from '../model'
import { effectNameOf, effectOf } from './effects'
import { slideShowKeyAction } from './keys'
import { DrawingPointer, slidePoint } from './ink'
import { SlideShow } from './slide-show'
import { type AnimationStep, resolveAnimationSchedule } from './steps'
import { useTimedSlides } from './timed-slides'
import { slideChangeOf } from './transitions'

/**
 * The target takes the same id as the animation, and `more` is spread last, so a case can replace
 * any default. The 500 ms count in the expected start times.
 */
const effect = (nodeType: string, id: string, more: Partial<PptxAnimation> = {}): PptxAnimation => ({
  id,
  type: 'animEffect',
  effect: 'fade',
  targetElementId: id,
  nodeType,
  durationMs: 500,
  ...more,
})

const starts = (step: AnimationStep) => step.map(({ animation, startMs }) => `${animation.id}@${startMs}`)

test('animations begin with clicks, beside others or after them', () => {
  // "c" starts 100 ms after the click and runs 500 ms, so "d", which comes after it, starts at
  // 600. "e" hangs on its own trigger and joins no click of the slide. The pause command triggered
  // by the film itself appears in none of the three results.
  const timeline = resolveAnimationSchedule([
    effect('afterEffect', 'a'),
    effect('clickEffect', 'b'),
    effect('withEffect', 'c', { delayMs: 100 }),
    effect('afterEffect', 'd'),
    effect('clickEffect', 'e', { triggerTargetElementId: 'button' }),
    { id: 'film', type: 'video', targetElementId: 'film', delayMs: 'indefinite' },
    effect('clickEffect', 'film', { type: 'cmd', command: 'togglePause', triggerTargetElementId: 'film' }),
  ])
  expect(starts(timeline.automatic)).toEqual(['a@0'])
  expect(timeline.clicks.map(starts)).toEqual([['b@0', 'c@100', 'd@600']])
  expect([...timeline.triggered].map(([id, steps]) => [id, steps.map(starts)])).toEqual([['button', [['e@0']]]])
})

describe('effects', () => {
  // A box of 200 by 100 whose right edge is at 300 and whose lower edge is at 150.
  const place = { x: 100, y: 50, width: 200, height: 100, slideWidth: 960, slideHeight: 540 }
  // The first frame moves the box just past an edge of the slide: left by 100 + 200 = 300, down by
  // 540 - 50 = 490, right by 960 - 100 = 860, and up by 50 + 100 = 150.
  test.each([
    ['fly(left)', '-300px 0px'],
    ['fly(bottom)', '0px 490px'],
    ['Fly In (Right)', '860px 0px'],
    ['fly(lu)', '-300px -150px'],
  ])('%s comes from outside of the slide', (name, translate) => {
    const made = effectOf({ id: '1', type: 'animEffect', effect: name, transition: 'in' }, place)!
    expect([made.kind, made.frames[0]]).toEqual(['entrance', { translate }])
  })
  test('an exit is its entrance backwards', () => {
    const made = effectOf({ id: '1', type: 'animEffect', effect: 'fade', transition: 'out' }, place)!
    expect([made.kind, made.frames]).toEqual(['exit', [{ opacity: 1 }, { opacity: 0 }]])
  })
  // The last column is the first frame, undefined where an effect has no frames and simply shows.
  // Relative changes become factors around 1: a saturation of -0.12 gives 0.88, a lightness of
  // 0.25 gives 1.25.
  test.each<[string, Partial<PptxAnimation>, string, object | undefined]>([
    ['an entrance that nobody knows', { type: 'anim', presetClass: 'entr', presetId: 99 }, 'entrance', { opacity: 0 }],
    ['one that only shows', { type: 'set', presetClass: 'entr' }, 'entrance', undefined],
    ['transparency', { type: 'animEffect', presetClass: 'emph', effect: 'image', attributes: { prLst: 'opacity: 0.5' } }, 'other', { opacity: 0.5 }], // prettier-ignore
    ['larger letters', { type: 'anim', presetClass: 'emph', attributeNames: ['style.fontSize'], to: '1.5' }, 'other', { zoom: 1.5 }], // prettier-ignore
    [
      'more width',
      {
        type: 'anim',
        presetClass: 'emph',
        attributeNames: ['ppt_w'],
        children: [
          { name: 'p:anim', attributes: { to: '#ppt_w*1.25' }, children: [{ name: 'p:attrName', text: 'ppt_w' }] },
        ],
      },
      'other',
      { scale: '1.25 1' },
    ],
    ['bold letters', { type: 'set', presetClass: 'emph', attributeNames: ['style.fontWeight'], value: 'bold' }, 'other', { fontWeight: 'bold' }], // prettier-ignore
    ['another line', { type: 'animClr', presetClass: 'emph', attributeNames: ['stroke.color'], toColor: '#FF0000' }, 'other', { stroke: '#FF0000' }], // prettier-ignore
    ['lighter letters', { type: 'animClr', presetClass: 'emph', attributeNames: ['style.color'], colorBy: { hue: 0, saturation: -0.12, lightness: 0.25 } }, 'other', { filter: 'hue-rotate(0deg) saturate(0.88) brightness(1.25)' }], // prettier-ignore
  ])('%s', (_, animation, kind, first) => {
    const made = effectOf({ id: '1', ...animation }, place)!
    expect([made.kind, made.frames[0]]).toEqual([kind, first])
  })
  test('names are written in many ways', () => {
    expect(effectNameOf('Random Bars(vertical)')).toEqual({ name: 'randombar', direction: 'vertical' })
  })
})

// Without a type there is no transition, even if a duration is given. An unknown type still counts
// and keeps its own duration.
test.each([
  [undefined, undefined],
  [{ durationMs: 10 }, undefined],
  [{ type: 'fade', speed: 'slow' }, 1000],
  [{ type: 'push', speed: 'fast' }, 400],
  [{ type: 'something new', durationMs: 1234 }, 1234],
])('the transition %j takes %s ms', (transition, duration) =>
  expect(slideChangeOf(transition)?.durationMs).toBe(duration),
)

// A cover moves the new slide in, so towards "l" it starts one full width to the right. A pull
// moves the old slide out, so its last frame lies in the named direction.
test.each([
  ['cover', 'l', '100% 0%', undefined],
  ['cover', 'lu', '100% 100%', undefined],
  ['pull', 'rd', undefined, '100% 100%'],
  ['pull', 'u', undefined, '0% -100%'],
])('"%s" towards "%s"', (type, direction, from, to) => {
  const { next, previous } = slideChangeOf({ type, direction })!
  expect([next[0]?.translate, previous.at(-1)?.translate]).toEqual([from, to])
})

describe('a show', () => {
  const emptyLine = { id: 't', type: 'text', x: 0, y: 0, width: 9, height: 9, paragraphs: [{ runs: [] }] } as const
  // The only paragraph it targets has no runs, so this click has nothing to show and the show
  // skips it.
  const ofLine = effect('clickEffect', 't', { targetParagraphs: { start: 0, end: 0 } })
  const slides = [
    { id: 'a', elements: [], hidden: true },
    { id: 'b', elements: [emptyLine], animations: [effect('clickEffect', 'x'), ofLine, effect('clickEffect', 'y')] },
    { id: 'c', elements: [] },
  ]
  // Positions in a show leave out hidden slides: "b" has index 1 in the deck but position 0, and
  // "c" has index 2 but position 1.
  const deck: PptxDocument = { id: 'deck', version: 1, slideSize: { width: 960, height: 540 }, slides }
  // `startIndex` and the recorded numbers are indexes in the deck, while `place` gives positions.
  const begin = (startIndex: number, more: Partial<PptxDocument> = {}) => {
    const events: (number | 'end')[] = []
    const show = new SlideShow({
      deck: { ...deck, ...more },
      startIndex,
      onSlide: (index) => events.push(index),
      onEnd: () => events.push('end'),
    })
    return { show, events }
  }
  const place = ({ state }: SlideShow) => [state.position, state.step]

  test('clicks play the animations first, then go on, and end at last', () => {
    const { show, events } = begin(0)
    // The comma expression steps first and then reads the place, so each entry is the state after
    // one click.
    const places = Array.from({ length: 5 }, () => (show.next(), place(show)))
    // Slide "b" takes two steps, not three, because of the empty line. Position 2 lies behind the
    // last slide; a further click stays there, and the end is reported once.
    expect(places).toEqual([[0, 1], [0, 2], [1, 0], [2, 0], [2, 0]]) // prettier-ignore
    expect(events).toEqual([1, 2, 'end'])
  })
  test('going back shows the slide before with everything on it', () => {
    const { show } = begin(2)
    show.previous()
    expect(place(show)).toEqual([0, 2])
  })
  test('a link leads to a hidden slide too, which is left out again afterwards', () => {
    const { show, events } = begin(2)
    show.followLink(0)
    show.next()
    show.next()
    show.previous()
    show.jump('first')
    // Steps within slide "b" report nothing, but the jump to the first slide reports index 1 again
    // although "b" is already showing. The length is back to 2 because "a" was only let in for the
    // link.
    expect([events, show.slides.length]).toEqual([[2, 0, 1, 1], 2])
  })
  test('a show in a loop begins anew', () => {
    const { show } = begin(2, { slideShow: { loop: true } })
    show.next()
    expect(place(show)).toEqual([0, 0])
  })
  test('slides wait for clicks where the file says so', () => {
    const timed = [{ id: 'a', elements: [], transition: { advanceAfterMs: 100 } }]
    const timeWith = (useTimings?: boolean) =>
      begin(0, { slides: timed, slideShow: { useTimings } }).show.advanceAfterMs
    expect([timeWith(), timeWith(false)]).toEqual([100, undefined])
  })
  test('a slide with a time waits for what plays on it, and shows what waits for clicks', async () => {
    vi.useFakeTimers()
    const animations = [effect('afterEffect', 'x', { durationMs: 3000 }), effect('clickEffect', 'y')]
    const timed = [{ id: 'a', elements: [], animations, transition: { advanceAfterMs: 2000 } }, ...slides]
    const { show } = begin(0, { slides: timed })
    const scope = effectScope()
    // The scope stands in for a component, so that stopping it can end what the composable
    // started.
    scope.run(() => useTimedSlides(show))
    const after = async (milliseconds: number) => {
      // The async variant lets promises run between timers, which reactions to a changed state
      // need.
      await vi.advanceTimersByTimeAsync(milliseconds)
      return place(show)
    }
    // The readings are taken at 2990, 3010, 3990 and 4010 ms. The slide's own 2000 ms have passed
    // at the first, yet it waits for the 3000 ms animation, then plays the click step, and only
    // then moves on.
    const places = [await after(2990), await after(20), await after(980), await after(20)]
    expect(places).toEqual([[0, 0], [0, 1], [0, 1], [1, 0]]) // prettier-ignore
    scope.stop()
    // Later tests would otherwise run on the fake clock.
    vi.useRealTimers()
  })
  test('a black screen ends with the next step, which stays on the slide', () => {
    const { show } = begin(1)
    show.run('black')
    expect(show.state.blackout).toBe('black')
    show.next()
    expect([show.state.blackout, ...place(show)]).toEqual([undefined, 0, 0])
  })
  test('ink stays with its slide', () => {
    const { show } = begin(1)
    show.addStroke({ tool: 'pen', points: '1,1 2,2' })
    // Position 1 is slide "c", so erasing there leaves the stroke on "b", which is kept under its
    // deck index 1.
    show.goTo(1)
    show.eraseInk()
    expect([...show.ink.keys()]).toEqual([1])
  })
})

test.each([
  [' ', 'next'],
  ['PageUp', 'previous'],
  ['.', 'black'],
  ['x', undefined],
])('the key "%s" means %s', (key, action) => expect(slideShowKeyAction(key)).toBe(action))

test('a pointer outside of the slide draws on its edge', () => {
  const frame = { left: 100, top: 0, width: 480, height: 270 }
  // The frame shows the slide at half size: (340 - 100) * 2 = 480. The y of 400 is below the
  // frame's 270 and is held at the edge, which gives 540.
  expect(slidePoint({ clientX: 340, clientY: 400 }, frame, { width: 960, height: 540 })).toEqual({ x: 480, y: 540 })
})

test('one pointer draws at a time, and no hand beside a pen', () => {
  const pen = { pointerId: 1, pointerType: 'pen' }
  const [finger, hand] = [2, 3].map((pointerId) => ({ pointerId, pointerType: 'touch' }))
  const pointer = new DrawingPointer()
  expect([pointer.begins(finger!), pointer.begins(hand!), pointer.isDrawing(hand!)]).toEqual([true, false, false])
  // A pen takes over from a finger that is already drawing, while a second touch could not.
  expect([pointer.begins(pen), pointer.isDrawing(finger!), pointer.isDrawing(pen)]).toEqual([true, false, true])
  pointer.end()
  // Ending the stroke frees the pointer but doesn't forget the pen: touches stay refused once a
  // pen has drawn.
  expect(pointer.begins(hand!)).toBe(false)
})
