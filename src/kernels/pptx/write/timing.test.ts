/*
 * Checks that hiding, recolouring and sounds after an effect survive both a saved file and the
 * duplication of its slide. It makes two fades, adds the follow-up markup to the package by hand,
 * opens that, duplicates the slide, saves, and compares both slides.
 */
import { expect, test } from 'vitest'
import { Deck } from '../kernel.fixture'

test('what becomes of things after their effects stays with copies of their slide', () => {
  const deck = Deck.create()
  const slideId = deck.model.slides[0]!.id
  const [one, other] = deck.model.slides[0]!.elements.map(({ id }) => id)
  for (const id of [one!, other!]) deck.run({ type: 'addElementAnimation', slideId, elementIds: [id], preset: 'fade' })
  // Builds the behaviour for one shape. `rel` and `start` make the difference between acting on
  // the next click and acting when the effect ends.
  const after = (shape: string, rel: string, start: string) =>
    `<p:cBhvr override="childStyle"><p:cTn id="90" dur="1" fill="hold" display="0" masterRel="${rel}" afterEffect="1">${start}</p:cTn><p:tgtEl><p:spTgt spid="${shape}"/></p:tgtEl></p:cBhvr>`
  // Taken one by one with `shift` as the effects are replaced, so the first fade hides its shape
  // at the next click and the second recolours its own when it ends.
  const ends = [
    `<p:set>${after('2', 'nextClick', '')}<p:to><p:strVal val="hidden"/></p:to></p:set>`,
    `<p:animClr clrSpc="rgb">${after('3', 'sameClick', '<p:stCondLst><p:cond evt="end" delay="0"><p:tn val="5"/></p:cond></p:stCondLst>')}<p:to><a:srgbClr val="AA5500"/></p:to></p:animClr>`,
  ]
  const sound =
    '<p:audio><p:cMediaNode><p:cTn id="91" display="0" masterRel="sameClick"/><p:tgtEl><p:sndTgt r:embed="rId77" name="Bell"/></p:tgtEl></p:cMediaNode></p:audio>'
  const media = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/audio'
  // The sound needs three things that agree: the media part, a relationship to it, and the id
  // `rId77` in the markup of the slide.
  const opened = deck.rewritten({
    'ppt/media/bell.wav': () => 'RIFF',
    'ppt/slides/_rels/slide1.xml.rels': (markup) =>
      markup.replace('</Rel', `<Relationship Id="rId77" Type="${media}" Target="../media/bell.wav"/></Rel`),
    'ppt/slides/slide1.xml': (markup) =>
      markup.replaceAll(
        /(presetClass="entr".*?<\/p:childTnLst>)/gs,
        (effect) => `${effect}<p:subTnLst>${ends.shift()}${sound}</p:subTnLst>`,
      ),
  })
  const ids = opened.model.slides.map(({ id }) => id)
  opened.run({ type: 'duplicateSlide', slideId: ids[0]! })
  const copies = opened.saved().model.slides.slice(0, 2)
  const afterwards = copies.map(({ animations }) => animations!.map((animation) => animation.afterwards))
  // One entry for each effect in order; the original and its copy must both read like this.
  const expected = [{ withNextClick: true }, { color: '#AA5500' }]
  expect(afterwards).toEqual([expected, expected])
  // Two slides with two effects each make four sounds.
  expect(copies.flatMap(({ animations }) => animations!.map((one) => one.sound?.name))).toEqual(
    Array.from({ length: 4 }, () => 'Bell'),
  )
})
