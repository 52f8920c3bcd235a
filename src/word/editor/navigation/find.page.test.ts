/*
 * Drives the real editor in a browser to check that find and replace reach body text, notes, text
 * boxes and footers. The first test loads a contract that has the same name in these places, steps
 * through the matches, replaces them together and undoes that, once untracked and once tracked.
 * The second calls `replaceAll` as a host does and checks its options. The markup helpers at the
 * top build the files that `openEditor` loads.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { blockPlainText, type WordDocument } from '@/word/model'
import { openEditor } from '../editor.fixture'

const NAMES =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
/**
 * The text goes into the XML unescaped, so it must be free of "&" and "<". The space attribute
 * keeps the blanks at its ends, on which the expected lines depend.
 */
const said = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
const box = (text: string) =>
  '<w:r><w:drawing><wp:inline><wp:extent cx="2000000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
  '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/>' +
  `<wps:spPr/><wps:txbx><w:txbxContent><w:p>${said(text)}</w:p></w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp>` +
  '</a:graphicData></a:graphic></wp:inline></w:drawing></w:r>'
const part = (kind: 'footer' | 'footnotes', text: string) => ({
  path: `word/${kind}.xml`,
  kind,
  type: `application/vnd.openxmlformats-officedocument.wordprocessingml.${kind}+xml`,
  text,
})
/**
 * The file stores 12 as the number, while the page shows 1. So offsets in the stored text and on
 * the page differ by one, and a match after it is only marked rightly if that is made up for.
 */
const pageNumber = '<w:fldSimple w:instr=" PAGE "><w:r><w:t>12</w:t></w:r></w:fldSimple>'

/**
 * The name stands here six times: twice in the running text, once in the box, twice in the note
 * and once in the footer.
 */
const contract = {
  body:
    `<w:p>${said('Between Quay Ltd')}<w:r><w:footnoteReference w:id="2"/></w:r>${said(' and the port.')}</w:p>` +
    `<w:p>${box('Seal of Quay Ltd')}${said(' Quay Ltd signs.')}</w:p>`,
  section: '<w:sectPr><w:footerReference w:type="default" r:id="rId4"/></w:sectPr>',
  parts: [
    part('footer', `<w:ftr ${NAMES}><w:p>${pageNumber}${said(' - Quay Ltd')}</w:p></w:ftr>`),
    part(
      'footnotes',
      `<w:footnotes ${NAMES}><w:footnote w:id="2"><w:p>${said('Quay Ltd of Kiel, once ')}<w:r><w:rPr><w:b/></w:rPr><w:t>Quay Ltd</w:t></w:r></w:p></w:footnote></w:footnotes>`,
    ),
  ],
}

const wordsOf = ({ blocks, footnotes, sections }: WordDocument) => [
  ...blocks.map(blockPlainText),
  footnotes[0]!.text,
  sections[0]!.footer!.text,
]
/** The match that is shown, with what stands before it in its line. */
const shown = () => {
  const [range] = [...(CSS.highlights.get('qrn-kit-ui-find-current') ?? [])] as AbstractRange[]
  if (!range) return undefined
  const line = document.createRange()
  line.selectNodeContents(range.startContainer.parentElement!.closest('[data-word-block-id]')!)
  // The line ends where the match ends, so a wrong match of the same words shows by what precedes
  // it. Zero-width characters are dropped below because they would break the comparison.
  line.setEnd(range.endContainer, range.endOffset)
  return line.toString().replaceAll(/[\u200b\u2060\ufeff]/g, '')
}

test.each([false, true])(
  'words are found, shown and replaced wherever people see them, tracked: %s',
  async (isTracked) => {
    const editor = await openEditor(contract)
    const before = wordsOf(editor.getDocument())
    if (isTracked) await userEvent.keyboard('{Control>}{Shift>}e{/Shift}{/Control}')
    const field = page.getByRole('textbox', { name: 'Find', exact: true })
    await field.fill('Quay Ltd')
    // Reading order: the note follows the words that its mark stands behind, the box comes before
    // the text after it, and the footer is last. The leading 1 is the note's number or the page
    // number.
    const places = [
      'Between Quay Ltd',
      '1 Quay Ltd',
      '1 Quay Ltd of Kiel, once Quay Ltd',
      'Seal of Quay Ltd',
      ' Quay Ltd',
      '1 - Quay Ltd',
    ]
    for (const place of places) {
      await userEvent.keyboard('{Enter}')
      await expect.poll(shown).toContain(place)
      // If revealing a match took the focus away, the next Enter wouldn't reach the field.
      await expect.element(field).toHaveFocus()
    }
    // Two matches share the note's line. Only the second has "Kiel" before its mark, which shows
    // that the list marks each at its own place.
    const beforeMarks = [...document.querySelectorAll('mark')].map((mark) => mark.previousSibling!.textContent)
    expect(beforeMarks.filter((text) => text!.includes('Kiel'))).toEqual(['Quay Ltd of Kiel, once '])
    await userEvent.keyboard('{Tab}Pier & Co{Shift>}{Tab}{/Shift}')
    await expect.element(field).toHaveFocus()
    await page.getByRole('button', { name: 'Replace all' }).click()
    await expect.element(page.getByText('6 replaced')).toBeInTheDocument()
    const after = wordsOf(editor.getDocument())
    expect(after).toEqual(before.map((text) => text!.replaceAll('Quay Ltd', 'Pier & Co')))
    const marks = editor.getDocument().revisions.map(({ type }) => type)
    // Tracking gives one insertion for each replaced name, not one for a whole rewritten note.
    expect(marks.filter((type) => type === 'insert')).toHaveLength(isTracked ? 6 : 0)
    // A single undo has to take back the changes in all these places.
    editor.undo()
    expect(wordsOf(editor.getDocument())).toEqual(before)
  },
)

test('a host replaces only what its options mean', async () => {
  const editor = await openEditor({ body: `<w:p>${said('The port, a report and the Port of 2019')}</w:p>` })
  const textOf = () => blockPlainText(editor.getDocument().blocks[0]!)
  // "report" fails as a whole word and "Port" by its case, which leaves one.
  expect(editor.replaceAll('port', 'quay', { wholeWord: true, matchCase: true })).toBe(1)
  expect(textOf()).toBe('The quay, a report and the Port of 2019')
  expect(editor.replaceAll('of (\\d+)', 'in $1', { useRegExp: true })).toBe(1)
  expect(textOf()).toBe('The quay, a report and the Port in 2019')
  expect(editor.replaceAll('', 'x')).toBe(0)
})
