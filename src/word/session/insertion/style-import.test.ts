/*
 * Checks on whole editor sessions that styles and documents from a saved file fit into another
 * document without doubles and keep their numbering and look. Each test builds a source by
 * commands, saves it, brings the file into a second editor and compares names, lists or resolved
 * formats. Two of them also save and reopen the result, since what holds in the live session must
 * be in the file, too.
 */
import { expect, test } from 'vitest'
import { paragraphsOf, resolveParagraphFormats } from '@/word/model'
import { createWordEditorController } from '../index'
import { openTexts } from '../session.fixture'

test('imported styles bring the lists that they count in', async () => {
  const source = await openTexts(['One'])
  const heading = source.getDocument().styles.find(({ id }) => id === 'Heading1')!
  // Formatting the paragraph creates a list, whose id the style then takes over.
  source.execute({ type: 'paragraph.format', blockIds: ['p1'], format: { listType: 'decimal' } })
  const { listId } = paragraphsOf(source.getDocument())[0]!
  source.execute({ type: 'style.set', style: { ...heading, listId: listId!, listLevel: 0 } })
  const file = await source.save()

  const editor = await openTexts(['a', 'b', 'c', 'd'])
  const format = (blockId: string, change: object) =>
    editor.execute({ type: 'paragraph.format', blockIds: [blockId], format: change })
  format('p1', { listType: 'decimal' })
  format('p2', { listType: 'decimal' })
  format('p3', { styleId: 'Heading1' })
  format('p4', { styleId: 'Heading1' })
  const before = editor.getDocument()
  // Under the default 'rename' the heading would come in with a new id, and p3 and p4, which use
  // Heading1, would stay without numbers.
  await editor.importStyles(file, { conflict: 'overwrite' })
  const markers = (from = editor) => paragraphsOf(from.getDocument()).map(({ numbering }) => numbering?.marker)
  // The headings count in the list that came with their style, so they begin at 1 again instead of
  // going on with 3.
  expect(markers()).toEqual(['1.', '2.', '1.', '2.'])
  const lists = editor.getDocument().numberingDefinitions.length
  // The second import finds Heading1 with a list of the same levels and has to reuse it.
  await editor.importStyles(file, { conflict: 'overwrite' })
  expect(editor.getDocument().numberingDefinitions).toHaveLength(lists)

  const reopened = createWordEditorController()
  await reopened.loadView(await editor.save())
  expect(markers(reopened)).toEqual(['1.', '2.', '1.', '2.'])
  // One undo for each import: the second wrote its styles again although it added no list.
  editor.undo()
  editor.undo()
  expect(editor.getDocument().numberingDefinitions).toEqual(before.numberingDefinitions)
})

test('a saved document that is inserted into a new one brings no second "Heading 1"', async () => {
  const source = await openTexts(['One', 'Two'])
  source.execute({ type: 'paragraph.format', blockIds: ['p1'], format: { styleId: 'Heading1' } })
  source.execute({ type: 'table.insert', at: { blockId: 'p2', offset: 0 }, rows: 1, columns: 1 })
  const file = await source.save()
  const editor = await openTexts(['Here'])
  const names = () => [...editor.getDocument().styles, ...editor.getDocument().tableStyles].map(({ name }) => name)
  const before = names()
  await editor.insertDocument(file, { at: { blockId: 'p1', offset: 4 } })
  // Runs under the default 'rename', so a style wrongly taken for another one would show up as a
  // name ending in "(Imported)".
  await editor.importStyles(file)
  expect(names()).toEqual(before)
  expect(paragraphsOf(editor.getDocument())[1]!.styleId).toBe('Heading1')
})

test('text of an inserted document looks as it did there, also when the file is opened again', async () => {
  const source = await openTexts(['One', 'Two'])
  const look = { textFormat: { fontFamily: 'Arial', fontSizePt: 9 }, paragraphFormat: {} }
  const normal = source.getDocument().styles.find(({ id }) => id === 'Normal')!
  source.execute({ type: 'style.set', style: { ...normal, ...look } })
  // The same in both documents, but for what it is based on.
  const list = { type: 'style.set', style: { id: 'List', name: 'List', basedOn: 'Normal' } } as const
  source.transact([list, { type: 'paragraph.format', blockIds: ['p2'], format: { styleId: 'List' } }])
  const file = await source.save()
  const target = await openTexts(['Here'])
  // List rests on the target's own Normal here, which stays Aptos, so equal definitions hide
  // different looks.
  target.execute(list)
  const editor = createWordEditorController()
  await editor.loadView(await target.save())
  const end = { blockId: paragraphsOf(editor.getDocument())[0]!.id, offset: 4 }
  await editor.insertDocument(file, { at: end })
  const styles = editor.getDocument().styles.length
  await editor.insertDocument(file, { at: end })
  expect(editor.getDocument().styles).toHaveLength(styles)
  const reopened = createWordEditorController()
  await reopened.loadView(await editor.save())
  for (const one of [editor, reopened]) {
    const document = one.getDocument()
    const looks = paragraphsOf(document).map((paragraph) => {
      const { paragraphFormat, textFormat } = resolveParagraphFormats(document.styles, paragraph)
      return [textFormat.fontFamily, paragraphFormat.spaceAfterPt]
    })
    // One paragraph of the target and two from each of two insertions: 1 + 2 × 2 = 5.
    expect(looks).toEqual([['Aptos', 8], ...Array.from({ length: 4 }, () => ['Arial', 8])])
  }
})
