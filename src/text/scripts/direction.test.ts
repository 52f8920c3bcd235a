import { expect, it } from 'vitest'
import { directedStretches } from './direction'

/** The pieces of a text, those from right to left in brackets of their own. */
const shown = (text: string, isRightToLeft: boolean) => {
  let start = 0
  return directedStretches(text, isRightToLeft).map((one) => {
    const piece = text.slice(start, (start = one.end))
    return one.isRightToLeft ? `<${piece}>` : piece
  })
}

it.each([
  ['Only Latin, 7.', true, ['Only Latin, 7.']],
  ['الرصيف (Quay 7)؛ عام 2020.', true, ['<الرصيف (>', 'Quay 7', '<)؛ عام 2020.>']],
  ['من Komebi 2 (Plus) جديد', true, ['<من >', 'Komebi 2 (Plus)', '< جديد>']],
  ['من Komebi (جديد)', true, ['<من >', 'Komebi', '< (جديد)>']],
  ['خلطة Leeds (2026)', true, ['<خلطة >', 'Leeds (2026)']],
  ['Ask أحمد علي, please.', false, ['Ask ', '<أحمد علي>', ', please.']],
  ['שלום!', false, ['<שלום>', '!']],
  ['שלום!', true, ['<שלום!>']],
])('%s', (text, isRightToLeft, pieces) => {
  expect(shown(text, isRightToLeft)).toEqual(pieces)
})
