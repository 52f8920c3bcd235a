/*
 * Checks what text.replaceAll does to text in and around content controls, and to right-to-left
 * text. Small helpers write the WordprocessingML of runs, controls and paragraphs; each case opens
 * a document made of them, runs the command and compares the text and the state of the controls.
 * The table of cases runs with and without tracking, and both must end alike once the revisions
 * are accepted.
 */
import { expect, test } from 'vitest'
import { collectTextSpans, contentControlText, type DocxCommand, paragraphsOf } from '@/word/model'
import { body, openDocument, run, texts } from '../document.fixture'

/**
 * Without xml:space="preserve" the space at the start of " Packed" could be lost, and queries
 * across the box and its words would not match.
 */
const words = (text: string, looks = '') => `<w:r><w:rPr>${looks}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
const control = (kind: string, ...content: string[]) =>
  `<w:sdt><w:sdtPr>${kind}</w:sdtPr><w:sdtContent>${content.join('')}</w:sdtContent></w:sdt>`
const box = control('<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"/>', words('☐'))
/**
 * The flag w:showingPlcHdr marks the text as a prompt and not as an answer.
 */
const asking = (kind: string, text: string) =>
  control(`<w:showingPlcHdr/>${kind}`, words(text, '<w:color w:val="808080"/>'))
/**
 * "Bus" is the only entry, so "Take" and "Tram" are words that the list can't offer.
 */
const list = '<w:dropDownList><w:listItem w:displayText="Bus" w:value="1"/></w:dropDownList>'
const chosen = control(list, words('Bus'))
const line = (...content: string[]) => `<w:p>${content.join('')}</w:p>`

/**
 * Expected values are the paragraph's text, then for each control its text, whether a box is
 * ticked, and whether a prompt is still showing. Replacing a whole prompt answers it (false),
 * while changing part of it, or putting in a word that the list lacks, only rewords it (true). A
 * lone text means that the control is gone.
 */
const cases: [name: string, paragraph: string, query: string, replacement: string, expected: unknown[]][] = [
  ['ticks a box', line(box, words(' Packed')), '☐', '☒', ['☒ Packed', '☒', true]],
  ['ticks a box with the words beside it', line(box, words(' Packed')), '☐ Packed', '☒ Sent', ['☒ Sent', '☒', true]],
  ['takes a box out', line(box, words(' Packed')), '☐ Packed', 'Sent', ['Sent']],
  [
    'answers a question',
    line(asking('<w:text/>', 'Your name'), words('.')),
    'your name',
    'Ann',
    ['Ann.', 'Ann', false],
  ],
  ['rewords a question', line(asking('<w:text/>', 'Your name')), 'name', 'town', ['Your town', 'Your town', true]],
  ['chooses', line(asking(list, 'Choose')), 'Choose', 'Bus', ['Bus', 'Bus', false]],
  ['asks a list otherwise', line(asking(list, 'Choose')), 'Choose', 'Take', ['Take', 'Take', true]],
  [
    'leaves a choice for which there is no other',
    line(chosen, words(' or Bus')),
    'bus',
    'Tram',
    ['Bus or Tram', 'Bus'],
  ],
  [
    'fills in a text of several pieces',
    line(words('For '), control('<w:text/>', words('An'), words('n', '<w:b/>')), words('.')),
    'Ann',
    'Bob',
    ['For Bob.', 'Bob'],
  ],
]

test.each(cases.flatMap(([name, ...one]) => [false, true].map((tracked) => [name, tracked, ...one] as const)))(
  'replacing %s, tracked: %s',
  (_, tracked, paragraph, query, replacement, expected) => {
    const kernel = openDocument(body(paragraph))
    const command: DocxCommand = { type: 'text.replaceAll', query, replacement }
    run(kernel, command, { intents: [{ tracked }] })
    const revisionIds = kernel.document.revisions.map(({ id }) => id)
    // Accepting takes deleted text out, so one expected value serves both runs.
    if (revisionIds.length > 0) run(kernel, { type: 'revision.accept', revisionIds })
    const { document } = kernel
    const controls = document.contentControls.flatMap((one) => [
      contentControlText(document, one),
      ...(one.checkBox ? [one.checkBox.checked] : []),
      ...(one.placeholder ? [one.importedShowingPlaceholder ?? false] : []),
    ])
    expect([...texts(kernel), ...controls]).toEqual(expected)
  },
)

test('Latin words that come among Arabic ones have the size that their style gives Latin text', () => {
  // The sizes count half points: 11 pt for Latin text and 15 pt for complex script. The rtl mark
  // on a run decides which of them holds.
  const kernel = openDocument({
    body: line('<w:pPr><w:bidi/></w:pPr>', words('يوم الراديو يوم', '<w:rtl/>')),
    styles:
      '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/>' +
      '<w:rPr><w:sz w:val="22"/><w:szCs w:val="30"/></w:rPr></w:style>',
  })
  run(kernel, { type: 'text.replaceAll', query: 'الراديو', replacement: 'اللاسلكي (R)' } as DocxCommand)
  const [paragraph] = paragraphsOf(kernel.document)
  // The Latin "(R)" must become a span of its own without the mark, while the Arabic on both sides
  // keeps it.
  expect(collectTextSpans(paragraph!.children).map(({ text, format }) => [text, format.rightToLeft])).toEqual([
    ['يوم ', true],
    ['اللاسلكي ', true],
    ['(R)', undefined],
    [' يوم', true],
  ])
  // The command ran without an intent to track, so no revision may be left.
  expect(kernel.document.revisions).toEqual([])
})
