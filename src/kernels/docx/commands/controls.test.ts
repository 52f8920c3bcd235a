/*
 * Opens small documents written as WordprocessingML, runs commands on their content controls and
 * compares text, revisions and control state with what is expected. Ids are read from the opened
 * document, or given when a control is inserted, and then name the target of later commands. Those
 * commands change the kernel in place, so the order of steps inside a test matters. Where a result
 * must outlive the session, the kernel is saved and a second one opens the bytes; where co-authors
 * matter, a peer kernel replays the same commands.
 */
import { expect, test } from 'vitest'
import type { DocxCommand } from '@/word/model'
import { body, ids, openDocument, run, texts } from '../document.fixture'
import { WordKernel } from '../word-kernel'

test.each([
  ['in a line', '<w:p><w:r><w:t xml:space="preserve">To </w:t></w:r>', '<w:r><w:t>Name?</w:t></w:r>', '</w:p>', 'To '],
  ['of its own', '', '<w:p><w:r><w:t>Name?</w:t></w:r></w:p>', '<w:p/>', ''],
])(
  'what is typed into an empty field %s is one tracked change; rejected, the field asks again',
  (_, from, asked, to, before) => {
    // `w:showingPlcHdr` marks the content as a prompt, so the first value replaces "Name?" instead
    // of joining it.
    const field = `<w:sdt><w:sdtPr><w:showingPlcHdr/><w:text/></w:sdtPr><w:sdtContent>${asked}</w:sdtContent></w:sdt>`
    const kernel = openDocument(`${from}${field}${to}`)
    const { id } = kernel.document.contentControls[0]!
    run(kernel, [
      { type: 'tracking.set', enabled: true },
      { type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'O' }] },
    ])
    const blockId = kernel.document.blocks[0]!.id
    // The offset lies right behind the "O": 4 after "To ", 1 where the control stands on its own.
    // Typing there has to extend the insertion that the fill began, giving "Oba".
    run(kernel, { type: 'text.insert', at: { blockId, offset: before.length + 1 }, text: 'ba' })
    expect(texts(kernel)[0]).toBe(`${before}Oba`)
    const revisionIds = kernel.document.revisions.map((one) => one.id)
    // The ids are those of the whole document, so a length of one also shows that taking away the
    // prompt is no revision of its own.
    expect(revisionIds).toHaveLength(1)
    run(kernel, { type: 'revision.reject', revisionIds })
    expect(texts(kernel)[0]).toBe(`${before}Name?`)
    expect(kernel.document.contentControls[0]!.importedShowingPlaceholder).toBe(true)
  },
)

test('a ticked box and a chosen answer are tracked, for co-authors too; rejected, the box is empty again', () => {
  const control = (kind: string, text: string) =>
    `<w:sdt><w:sdtPr>${kind}</w:sdtPr><w:sdtContent><w:r><w:t>${text}</w:t></w:r></w:sdtContent></w:sdt>`
  const list = '<w:dropDownList><w:listItem w:value="Rye"/><w:listItem w:value="Oats"/></w:dropDownList>'
  const form = `<w:p>${control('<w14:checkbox><w14:checked w14:val="0"/></w14:checkbox>', '☐')}${control(list, 'Rye')}</w:p>`
  // Both kernels open the same markup, because the commands carry ids read from the first one and
  // have to find the same controls in the second.
  const [kernel, peer] = [openDocument(form), openDocument(form)]
  const [box, answers] = kernel.document.contentControls.map(({ id }) => id) as [string, string]
  // The checkbox comes first in the form, hence index 0. Without revisions the joined types are an
  // empty string.
  const state = (one: WordKernel) => [
    texts(one)[0],
    one.document.contentControls[0]!.checkBox!.checked,
    one.document.revisions.map(({ type }) => type).join(),
  ]
  // Tracking is asked for by the intent here, not by a `tracking.set` command. The peer gets the
  // intents that the first run returned, and comparing whole documents means that ids made on the
  // way must agree too.
  const write = (command: DocxCommand) => {
    const { intents } = run(kernel, command, { intents: [{ tracked: true }] })
    run(peer, command, { intents })
    expect(peer.document).toEqual(kernel.document)
  }
  const tick = (checked: boolean) =>
    write({ type: 'checkBox.update', target: { kind: 'contentControl', id: box }, checked })
  tick(true)
  expect(state(kernel)).toEqual(['☒Rye', true, 'delete,insert'])
  // Unticking takes back the pending pair of deletion and insertion, so no revision is left,
  // rather than a second pair.
  tick(false)
  expect(state(kernel)).toEqual(['☐Rye', false, ''])
  tick(true)
  write({ type: 'contentControl.data.set', id: answers, values: [{ kind: 'text', text: 'Oats' }] })
  const saved = new WordKernel()
  saved.open(kernel.save())
  // The reopened copy goes through the same checks, which shows that the file keeps enough to
  // reject the tick and the answer.
  for (const one of [kernel, saved]) {
    expect(state(one)).toEqual(['☒Oats', true, expect.stringContaining('delete')])
    run(one, { type: 'revision.reject' })
    expect(state(one)).toEqual(['☐Rye', false, ''])
  }
})

test.each([
  ['in a line', '<w:p>', '<w:r><w:t>Which?</w:t></w:r>', '</w:p>'],
  ['of its own', '', '<w:p><w:r><w:t>Which?</w:t></w:r></w:p>', '<w:p/>'],
])(
  'choices from a list %s are tracked: rejected, the one before is there again, or the question',
  (_, from, asked, to) => {
    const items = ['Rye', 'Oats'].map((text) => `<w:listItem w:displayText="${text}" w:value="${text}"/>`).join('')
    const properties = `<w:sdtPr><w:showingPlcHdr/><w:dropDownList>${items}</w:dropDownList></w:sdtPr>`
    const kernel = openDocument(`${from}<w:sdt>${properties}<w:sdtContent>${asked}</w:sdtContent></w:sdt>${to}`)
    const { id } = kernel.document.contentControls[0]!
    const choose = (text: string) =>
      run(kernel, { type: 'contentControl.data.set', id, values: [{ kind: 'text', text }] })
    // The ids are looked up at the time of the call, since the revisions differ from one rejection
    // to the next.
    const reject = () =>
      run(kernel, { type: 'revision.reject', revisionIds: kernel.document.revisions.map((one) => one.id) })
    run(kernel, { type: 'tracking.set', enabled: true })
    const seen: string[] = []
    const note = () => seen.push(`${texts(kernel)[0]} ${kernel.document.revisions.map(({ type }) => type).join()}`)
    choose('Rye')
    // Choosing again before anything is accepted replaces the pending answer: "Rye" leaves no
    // deletion behind, and the note reads "Oats insert".
    choose('Oats')
    note()
    reject()
    note()
    choose('Rye')
    // Accepting makes "Rye" settled text, so the next choice has something to delete and its
    // rejection leads back to "Rye", not to the question.
    run(kernel, { type: 'revision.accept', revisionIds: kernel.document.revisions.map((one) => one.id) })
    choose('Oats')
    note()
    reject()
    note()
    expect(seen).toEqual(['Oats insert', 'Which? ', 'Oats delete,insert', 'Rye '])
  },
)

test('a date that is typed letter by letter is known as that day', () => {
  const date =
    '<w:date w:fullDate="2026-05-04T00:00:00Z"><w:dateFormat w:val="d.M.yyyy"/><w:lid w:val="de-DE"/></w:date>'
  const content = '<w:sdtContent><w:r><w:t>4.5.2026</w:t></w:r></w:sdtContent>'
  const kernel = openDocument(body(`<w:p><w:sdt><w:sdtPr><w:id w:val="7"/>${date}</w:sdtPr>${content}</w:sdt></w:p>`))
  const [blockId] = ids(kernel)
  const at = (offset: number) => ({ blockId: blockId!, offset })
  const days: (string | undefined)[] = []
  const note = () => days.push(kernel.document.contentControls[0]!.date?.value)
  // "4.5.2026" has eight characters, so 7 to 8 is the final "6". The remaining "4.5.202" counts as
  // no date until the "7" completes 4.5.2027, read as day, month, year.
  run(kernel, { type: 'text.delete', range: { anchor: at(7), focus: at(8) } })
  note()
  run(kernel, { type: 'text.insert', at: at(7), text: '7' })
  note()
  expect(days).toEqual([undefined, '2027-05-04T00:00:00Z'])
})

test('a new control gets another number than those that the document came with', () => {
  const numbers = (before: string) => {
    const kernel = openDocument(`${before}<w:p><w:r><w:t>New</w:t></w:r></w:p>`)
    run(kernel, { type: 'contentControl.insert', blockIds: [ids(kernel).at(-1)!] })
    return kernel.document.contentControls.map(({ id }) => id)
  }
  // The first call finds out which number a new control gets in a document without others. The
  // second document brings a control with that very number, so a repeated choice would leave a set
  // of one.
  const properties = `<w:sdtPr><w:id w:val="${numbers('<w:p/>')[0]}"/></w:sdtPr>`
  const both = numbers(`<w:sdt>${properties}<w:sdtContent><w:p/></w:sdtContent></w:sdt>`)
  expect(new Set(both).size).toBe(2)
})

test('whoever chooses the question of a list has chosen nothing', () => {
  // The first item has the same text as the prompt, which makes choosing it equal to asking again.
  const list =
    '<w:dropDownList><w:listItem w:value="Which?"/><w:listItem w:displayText="One" w:value="1"/></w:dropDownList>'
  const content = '<w:sdtContent><w:r><w:t>Which?</w:t></w:r></w:sdtContent>'
  const kernel = openDocument(body(`<w:p><w:sdt><w:sdtPr><w:showingPlcHdr/>${list}</w:sdtPr>${content}</w:sdt></w:p>`))
  const isAsking = ['One', 'Which?'].map((text) => {
    // Read anew on both turns, so the test doesn't depend on the id staying the same after a
    // choice.
    const { id } = kernel.document.contentControls[0]!
    run(kernel, { type: 'contentControl.data.set', id, values: [{ kind: 'text', text }] })
    return [texts(kernel)[0], kernel.document.contentControls[0]!.importedShowingPlaceholder ?? false]
  })
  expect(isAsking).toEqual([
    ['One', false],
    ['Which?', true],
  ])
})

test('an answer of two lines stays one paragraph in a protected form', () => {
  const field = '<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent><w:p><w:r><w:t>?</w:t></w:r></w:p>'
  const kernel = openDocument(`${field}</w:sdtContent></w:sdt><w:p/>`)
  run(kernel, { type: 'document.protection.set', protection: { mode: 'forms', enforcement: true } })
  const { id } = kernel.document.contentControls[0]!
  run(kernel, { type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'Two flies\nbreathes fast' }] })
  // The line break stays inside the first text; the empty second entry is the paragraph behind the
  // control. A split would give three entries.
  expect(texts(kernel)).toEqual(['Two flies\nbreathes fast', ''])
})

test('a control that a host calls by a word has a number in the file, as other programs ask for', () => {
  const kernel = openDocument(body('Offer'))
  const binding = { key: 'sum', sensitive: true }
  run(kernel, { type: 'contentControl.insert', blockIds: [ids(kernel)[0]!], id: 'offer', binding })
  const again = new WordKernel()
  again.open(kernel.save())
  // In WordprocessingML the id of a control is an integer, so "offer" can't be written there as it
  // is. The binding has to survive the renaming.
  expect(again.document.contentControls[0]!.id).toMatch(/^\d+$/)
  expect(again.document.contentControls[0]!.binding).toEqual(binding)
})

// The picture is 300 by 100. With no size given it keeps that; a width of 60 gives a height of 60
// × 100 / 300 = 20; when both are given they are taken as they are, even at another ratio.
test.each([
  [{}, [300, 100]],
  [{ widthPx: 60 }, [60, 20]],
  [{ widthPx: 50, heightPx: 50 }, [50, 50]],
])('a picture that fills a control with %o keeps its proportions', (given, size) => {
  const kernel = openDocument(body('Logo'))
  const asset = { id: 'logo', mimeType: 'image/png', intrinsicWidthPx: 300, intrinsicHeightPx: 100 }
  const value = { kind: 'image', assetId: 'logo', ...given }
  // The order counts: the second command fills the control "7" that the first one creates in the
  // same run.
  run(kernel, [
    { type: 'contentControl.insert', blockIds: [ids(kernel)[0]!], id: '7' },
    { type: 'contentControl.data.set', id: '7', values: [value], mediaAssets: [asset] } as never,
  ])
  const [picture] = (kernel.document.blocks[0] as any).children
  expect([picture.widthPx, picture.heightPx]).toEqual(size)
})
