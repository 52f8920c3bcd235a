/*
 * Checks the way from a format through the dialog's draft and back to a patch. Each case opens a
 * draft from a format, lays typed fields over it and compares what would be written.
 */
import { expect, test } from 'vitest'
import type { SelectionFormat } from './paragraph-formatting'
import { type ParagraphDraft, paragraphDialogFormat, paragraphDraftOf } from './paragraph-dialog'

// Each row holds a name, the format at opening, the typed fields and the expected patch. Two
// characters at 16 points make 32 points, and 1,27 cm is half an inch, so 36 points. The last row
// types nothing, so even an existing rule and character indent are not written again.
test.each<[string, SelectionFormat, Partial<ParagraphDraft>, object]>([
  ['lines', {}, { lineSpacing: '1.5' }, { lineSpacing: 1.5 }],
  ['points that are typed as such', {}, { lineSpacing: '28磅' }, { lineHeightRule: { rule: 'exact', pt: 28 } }],
  ['exact points', {}, { lineSpacing: '28', lineUnit: 'exact' }, { lineHeightRule: { rule: 'exact', pt: 28 } }],
  [
    'other points',
    { lineHeightRule: { rule: 'exact', pt: 28 } },
    { lineSpacing: '29' },
    { lineHeightRule: { rule: 'exact', pt: 29 } },
  ],
  [
    'an indent of two characters',
    { fontSizePt: 16 },
    { firstLineIndent: '2', firstLineUnit: 'characters' },
    { firstLineIndentPt: 32, __firstLineIndentChars: 2 },
  ],
  ['an indent in centimetres', {}, { leftIndent: '1,27 cm' }, { leftIndentPt: 36 }],
  [
    'what an input method gives',
    {},
    { leftIndent: '３６', lineSpacing: '１．５' },
    { leftIndentPt: 36, lineSpacing: 1.5 },
  ],
  ['the left side for Arabic text', { rightToLeft: true }, { alignment: 'left' }, { alignment: 'left' }],
  ['what stands on the left of Arabic text', { rightToLeft: true }, { leftIndent: '9' }, { rightIndentPt: 9 }],
  [
    'a stop at which Arabic text begins on the left',
    { rightToLeft: true },
    { tabStops: [{ positionPt: 450, alignment: 'left' }] },
    { tabStops: [{ positionPt: 450, alignment: 'right' }] },
  ],
  ['nothing', { __firstLineIndentChars: 2, lineHeightRule: { rule: 'atLeast', pt: 12 } }, {}, {}],
])('the paragraph dialog writes %s', (_, current, typed, written) => {
  // The same `opened` serves as base and as comparison, so only the typed fields can count as
  // changed.
  const opened = paragraphDraftOf(current)
  expect(paragraphDialogFormat({ ...opened, ...typed }, opened, current)).toEqual(written)
})
