/*
 * Exports parts of small documents and checks what ends up in them. Exported docx files are loaded
 * into a new editor, so the expectations cover export and loading together, while text formats are
 * read as plain strings. Blocks are addressed as `p1`, `p2` and so on, in the order of the texts
 * given to `openTexts`.
 */
import { expect, test } from 'vitest'
import { createWordEditorController } from '../index'
import { at, insert, openTexts, textsOf } from '../session.fixture'

async function textsIn(file: Blob) {
  const editor = createWordEditorController()
  await editor.loadView(file)
  return textsOf(editor)
}

test('chapters, lead-ins and selections are cut out of the document as it stands', async () => {
  const editor = await openTexts(['Cover', 'One', 'Lead', 'Deeper', 'Text', 'Two', 'End'])
  const heading = (id: string, level: number) =>
    editor.execute({ type: 'paragraph.format', blockIds: [id], format: { styleId: `Heading${level}` } })
  heading('p2', 1)
  heading('p4', 2)
  heading('p6', 1)
  // Edits after the headings are set, so the exported "Text!" shows that live content is taken.
  editor.execute(insert('p5', 4, '!'))
  const { revision, units } = editor.getContentUnits()
  expect(units.map(({ kind, code, level, blockIds }) => `${kind} ${code} ${level} ${blockIds.length}`)).toEqual([
    'frontMatter front_matter 0 1',
    'chapter one 1 4',
    'leadIn one 2 1',
    'chapter deeper 2 2',
    'chapter two 1 2',
  ])
  // Skips the front matter and the last chapter. With `includeParent` the lead-in, which holds
  // only "Lead", also gets its heading "One".
  const files = await editor.exportContentUnits(units.slice(1, 4), { leadInHeading: 'includeParent' })
  expect(await Promise.all(files.map(({ blob }) => textsIn(blob)))).toEqual([
    ['One', 'Lead', 'Deeper', 'Text!'],
    ['One', 'Lead'],
    ['Deeper', 'Text!'],
  ])
  // The anchor lies after the focus: a backward selection must still come out in document order.
  const selection = { anchor: at('p5', 2), focus: at('p3', 1) }
  expect(await textsIn(await editor.exportSelectionAsDocx(selection))).toEqual(['ead', 'Deeper', 'Te'])
  // Any edit moves the revision on, so the units captured above no longer match
  // `expectedRevision`.
  editor.execute(insert('p1', 0, 'x'))
  await expect(editor.exportContentUnits(units, { expectedRevision: revision })).rejects.toThrow(
    'Refresh content units',
  )
})

test('zones are written in each format', async () => {
  const editor = await openTexts(['One', 'Two', 'Three'])
  // `start` without `end` cuts "Two" from offset 1 and runs to the end of "Three".
  const zone = { id: 'z', name: 'Zone', blockIds: ['p2', 'p3'], start: 1 }
  const read = async (format: 'text' | 'markdown' | 'html') => (await editor.exportZoneComponent(zone, format)).text()
  expect(await read('text')).toBe('wo\nThree')
  expect(await read('markdown')).toContain('Three')
  expect(await read('html')).toMatch(/^<!doctype html>.*wo/is)
  expect(await textsIn(await editor.exportZoneComponent(zone, 'docx'))).toEqual(['wo', 'Three'])
  await expect(editor.exportZoneComponent({ ...zone, blockIds: ['p9'] }, 'text')).rejects.toThrow('missing blocks')
})

test('comments go along with the text that they stand at', async () => {
  const made = await openTexts(['One', 'Two', 'Three'])
  const add = (text: string, anchor: ReturnType<typeof at>, focus: ReturnType<typeof at>) =>
    made.execute({ type: 'comment.add', text, range: { anchor, focus } })
  add('Of one', at('p1', 0), at('p1', 2))
  add('Of both', at('p2', 1), at('p3', 2))
  const editor = createWordEditorController()
  await editor.loadView(await made.save())
  // Ids are read from the reloaded document, not assumed to be those of `made`.
  const ids = editor.getDocument().blocks.map(({ id }) => id)
  const commentsOf = async (index: number) => {
    const [blockId, part] = [ids[index]!, createWordEditorController()]
    const end = { blockId, offset: textsOf(editor)[index]!.length }
    await part.loadView(await editor.exportSelectionAsDocx({ anchor: { blockId, offset: 0 }, focus: end }))
    return part.getDocument().comments.map(({ id, text }) => [text, part.getCommentThreadSnapshot(id).anchor.text])
  }
  expect(await commentsOf(0)).toEqual([['Of one', 'On']])
  // The comment runs from "wo" to "Th", and each part keeps only its own share of that anchor.
  expect(await commentsOf(1)).toEqual([['Of both', 'wo']])
  expect(await commentsOf(2)).toEqual([['Of both', 'Th']])
})
