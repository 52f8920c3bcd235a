/*
 * Gives the letters of a SmartArt diagram the theme colour bg1 by name, in both its drawing and
 * its data, then darkens the slide. They have to stay white in the open deck and after saving,
 * although scopeOnGround takes the ground itself as bg1.
 */
import { expect, test } from 'vitest'
import { Deck } from '../kernel.fixture'

test('letters of a diagram that name a colour of the theme are on a dark slide what the file says', () => {
  const made = Deck.create()
  made.run({ type: 'addSmartArt', slideId: '257', layout: 'process1', items: [{ text: 'Harbour' }] })
  // Matches run properties with or without children; the attributes stay, the children give way to
  // the one fill.
  const inThemeColor = (markup: string) =>
    markup.replaceAll(
      /(<a:rPr\b[^>]*?)(?:\/>|>.*?<\/a:rPr>)/gs,
      '$1><a:solidFill><a:schemeClr val="bg1"/></a:solidFill></a:rPr>',
    )
  const deck = made.rewritten({ 'ppt/diagrams/drawing1.xml': inThemeColor, 'ppt/diagrams/data1.xml': inThemeColor })
  const slideId = deck.model.slides[1]!.id
  deck.run({ type: 'updateSlideBackground', slideId, background: '#102030', keepLegible: true })
  const colorIn = (one: Deck) => {
    const text = one
      .element('diagram', 1)
      .diagramDrawingElements!.find((shape) => shape.type === 'text' && shape.paragraphs[0]?.runs[0])
    return text?.type === 'text' && text.paragraphs[0]!.runs[0]!.color
  }
  expect([deck, deck.saved()].map(colorIn)).toEqual(['#FFFFFF', '#FFFFFF'])
})
