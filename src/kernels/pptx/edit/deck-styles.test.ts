/*
 * Checks that new text takes its font from the master of its own slide, both in the edited deck
 * and after saving.
 */
import { expect, test } from 'vitest'
import { Deck } from '../kernel.fixture'

test('a new text on a slide of another master has the font that it will have in the file', () => {
  const made = Deck.create().saved()
  made.run({ type: 'duplicateSlideMaster', masterId: made.model.masters![0]!.id })
  const style = (font: string) => `<p:otherStyle><a:lvl1pPr><a:defRPr sz="1800"><a:solidFill><a:srgbClr val="000000"/>
    </a:solidFill><a:latin typeface="${font}"/></a:defRPr></a:lvl1pPr></p:otherStyle>`
  // Replaces the style if the master has one, else inserts it before the closing tag, where the
  // lookahead matches without consuming anything. The `s` flag lets the match run over line
  // breaks.
  const withFont = (font: string) => (markup: string) =>
    markup.replace(/<p:otherStyle>.*?<\/p:otherStyle>|(?=<\/p:txStyles>)/s, style(font))
  const deck = made.rewritten({
    'ppt/slideMasters/slideMaster1.xml': withFont('Georgia'),
    'ppt/slideMasters/slideMaster2.xml': withFont('Verdana'),
  })
  const { layouts, masters } = deck.model
  const { id: layoutId } = layouts!.find(({ masterId }) => masterId === masters![1]!.id)!
  deck.run(
    { type: 'createSlide', id: '300', layoutId, index: 0 },
    { type: 'addTextBox', slideId: '300', text: 'Ferry' },
  )
  const fontIn = (one: Deck) => one.element('text').paragraphs[0]!.runs[0]!.fontFamily
  // The masters differ only in this font, so Georgia here would mean that the first one was used.
  expect([deck, deck.saved()].map(fontIn)).toEqual(['Verdana', 'Verdana'])
})
