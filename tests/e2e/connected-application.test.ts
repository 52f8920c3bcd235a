/*
 * Plays a connected application in a real browser: the tests open files through the page's file
 * inputs, send commands to `window.vornhallAgent` from inside the page, and compare the answers
 * with what a person's undo, drag or reload leaves behind. Writes carry the revision they build
 * on, read from `getContext` or given as 0 for a file just opened, while plain reads go without
 * one. Opening a file takes its time, so the tests poll until a document answers before they rely
 * on it. Answers mostly travel back as JSON text, which can be searched for a word or compared as
 * a whole.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import type { AgentLink } from '@/core/artifacts'
import { OfficeKernelInstance } from '@/core/kernels'
import { body } from '@/kernels/docx/document.fixture'
import { createPackage } from '@/kernels/docx/package/new-package'
import { samplePdf } from '@/kernels/pdf/document.fixture'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { createKernel as createDrawingKernel } from '@/kernels/vsdx'
import { sessionOf } from '@/spreadsheet/session/session.fixture'
import { keptAfter, lastKept } from './kept-work'
import { test } from './open-page'

test('a connected application carries cells to another place and into another document', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const files = page.locator('input[type=file][multiple][hidden]').last()
  const workbook = Buffer.from(await sessionOf({ A1: 'Tea', B1: 3, A2: 'Rice', B2: '=B1*2' }).exportXlsx())
  await files.setInputFiles({ name: 'prices.xlsx', mimeType: '', buffer: workbook })
  // The capture command below names no range. It has to pick up this selection, which starts at A1
  // and grows one cell to the right and one down, to B2.
  await page.getByRole('gridcell', { name: 'Tea', exact: true }).click()
  await page.keyboard.press('Shift+ArrowRight')
  await page.keyboard.press('Shift+ArrowDown')
  // The notes start out empty, so whatever they hold at the end came from the transfer.
  await files.setInputFiles({ name: 'notes.md', mimeType: '', buffer: Buffer.from('') })
  const openDocuments = () =>
    page.evaluate(() => (window as unknown as { vornhallAgent: AgentLink }).vornhallAgent.listDocuments().length)
  await expect.poll(openDocuments).toBe(2)

  const [, , cells, text] = await page.evaluate(async () => {
    const agent = (window as unknown as { vornhallAgent: AgentLink }).vornhallAgent
    // Relies on documents being listed in the order in which they were opened, the workbook first.
    const [prices, notes] = agent.listDocuments().map(({ artifactId }) => artifactId)
    // Sends one command per request, so its result is the first and sole entry of `values`.
    // Without a `baseRevision` the field is left out of the request altogether.
    const run = async (artifactId: string, command: { type: string }, baseRevision?: number) => {
      const answer = await agent.execute(artifactId, {
        operationId: crypto.randomUUID(),
        commands: [command],
        ...(baseRevision === undefined ? {} : { baseRevision }),
      })
      // An error thrown in the page fails the test with its message, so the details are put into
      // that message as text.
      if (!answer.ok) throw new Error(JSON.stringify(answer.error))
      return (answer.value.result as { values: Record<string, unknown>[] }).values[0]!
    }
    // The revision stands inside the capture command here, whereas the two inserts get theirs as a
    // field of the request.
    const { handle } = await run(prices!, { type: 'content.transfer.capture', baseRevision: 0 } as never)
    // The entries are awaited one after the other, so both inserts are done before the two reads
    // look at the outcome. The test skips the answers of the inserts.
    return [
      await run(prices!, { type: 'content.transfer.insert', handle, anchor: 'D4' } as never, 0),
      await run(notes!, { type: 'content.transfer.insert', handle } as never, 0),
      await run(prices!, {
        type: 'range.get',
        sheet: 'sheet-1',
        range: 'D4:E5',
        fields: ['formula', 'value'],
      } as never),
      await run(notes!, { type: 'document.get' } as never),
    ]
  })
  // The copy of A1:B2 at D4 fills D4:E5. B2 lands on E5, three columns and three rows further, so
  // its reference to B1 becomes E4, and 3 * 2 gives 6.
  expect(cells!.cells).toEqual([
    [{ value: 'Tea' }, { value: 3 }],
    [{ value: 'Rice' }, { formula: '=E4*2', value: 6 }],
  ])
  // Markdown has no formulas, so the value 6 arrives in their place. The first row serves as the
  // head of the table, and the column of numbers is aligned to the right.
  expect(text!.content).toBe('| Tea | 3 |\n| --- | ---: |\n| Rice | 6 |')
})

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const blankDrawing = () => {
  const kernel = OfficeKernelInstance.from(createDrawingKernel)
  return Uint8Array.from(kernel.request<{ bytes: number[] }>({ op: 'createBlank' }).bytes)
}

/**
 * Fields differ from command to command, so everything besides `type` is left open.
 */
type Command = { readonly type: string; readonly [field: string]: unknown }

/** What the only open document answers; nothing before it is there. */
const runIn = (page: Page, command: Command, isWrite: boolean) =>
  page.evaluate(
    async ([wanted, writes]) => {
      const agent = (window as unknown as { vornhallAgent: AgentLink }).vornhallAgent
      const [document] = agent.listDocuments()
      // Undefined means that the command wasn't run, which lets callers poll with a write: it
      // can't be done twice by asking again too early.
      if (!document) return undefined
      // Asked anew for each command, so that a write builds on the revision the document has at
      // that moment.
      const context = await agent.getContext(document.artifactId)
      if (!context.ok) return undefined
      const answer = await agent.execute(document.artifactId, {
        commands: [wanted],
        ...(writes && { baseRevision: context.value.state.revision }),
      })
      if (!answer.ok) throw new Error(JSON.stringify(answer.error))
      // A result without values becomes the text `null`, not undefined, and so can't be mistaken
      // for a document that isn't ready.
      return JSON.stringify((answer.value.result as { values?: unknown }).values ?? null)
    },
    [command, isWrite] as const,
  )

/**
 * One row of the table below: a file, a command that reads it and a command that changes what this
 * read answers.
 */
interface Format {
  readonly name: string
  bytes(): Promise<Uint8Array | ArrayBuffer>
  readonly read: Command
  readonly write: Command
  /** What the document says after the write. */
  readonly shows?: string
  /** Where there is no button for it. */
  undo?(page: Page): Promise<unknown>
}

test.for<Format>([
  {
    name: 'prices.xlsx',
    bytes: () => sessionOf({ A1: 'Tea' }).exportXlsx(),
    read: { type: 'range.get', sheet: 'sheet-1', range: 'A1', fields: ['value'] },
    write: { type: 'cell.set', sheet: 'sheet-1', address: 'A1', cell: { value: 'Harbour' } },
  },
  {
    name: 'report.docx',
    bytes: async () => createPackage({ body: body('The quay') }),
    read: { type: 'document.text.get' },
    write: { type: 'text.replaceAll', query: 'quay', replacement: 'Harbour' },
  },
  {
    name: 'talk.pptx',
    bytes: async () => Deck.create().kernel.save(),
    read: { type: 'document.get' },
    write: { type: 'addTextBox', slideId: '256', text: 'Harbour' },
  },
  {
    name: 'plan.vsdx',
    bytes: async () => blankDrawing(),
    read: { type: 'elements.get', pageId: 0 },
    write: { type: 'shape.insert', pageId: 0, x: 100, y: 100, width: 96, height: 48, text: 'Harbour' },
  },
  {
    name: 'notes.md',
    // In `# The quay`, offset 2 lies right after the hash and the space.
    bytes: async () => new TextEncoder().encode('# The quay'),
    read: { type: 'document.get' },
    write: { type: 'insertText', offset: 2, text: 'Harbour' },
  },
  {
    name: 'photo.png',
    // A picture has no text that could say Harbour, so this row looks for the rotation in the
    // answer instead.
    bytes: async () => Buffer.from(DOT, 'base64'),
    read: { type: 'image.get' },
    write: { type: 'image.rotation.set', rotation: 90 },
    shows: '"rotation":90',
    async undo(page) {
      // The click puts the keyboard's focus on the picture's editor before the shortcut for undo
      // is pressed.
      await page.locator('.qrn-kit-image-editor').click()
      await page.keyboard.press('Control+z')
    },
  },
])('a connected application reads and writes $name, and the person undoes it', async (format, { openPage }) => {
  const page = await openPage({ locale: 'en' })
  const buffer = Buffer.from(new Uint8Array(await format.bytes()))
  await page.locator('input[type=file]').first().setInputFiles({ name: format.name, mimeType: '', buffer })
  const { read, write, shows = 'Harbour', undo } = format
  const run = (command: Command, isWrite: boolean) => runIn(page, command, isWrite)
  // While the file is still opening, the answer is undefined and the poll asks again. A bracket
  // shows that a list of values has come.
  await expect.poll(() => run(read, false)).toContain('[')
  const before = await run(read, false)
  await run(write, true)
  expect(await run(read, false)).toContain(shows)
  await (undo ? undo(page) : page.getByRole('button', { name: /^Undo/ }).first().click())
  // Compares the whole answer with the one from before the write, so undo must bring back
  // everything that was read and not just take Harbour away.
  await expect.poll(() => run(read, false)).toBe(before)
})

/**
 * The shape starts in the corner of its page and is moved by 300, its own width. That is far
 * enough to tell the application's move from the person's drag.
 */
const CORNER = { x: 0, y: 0, width: 300, height: 300, text: 'Harbour' }

test.for([
  {
    name: 'talk.pptx',
    bytes: () => Deck.create().kernel.save(),
    add: { type: 'addShape', slideId: '256', shapeType: 'rect', id: 'a', ...CORNER },
    move: { type: 'nudgeSelection', slideId: '256', elementIds: ['a'], dx: 300, dy: 0 },
    read: { type: 'slide.geometry.get', reference: '256' },
    grip: (page: Page) => page.getByRole('application').getByText('Harbour').first(),
    panel: '.editor-thumbnail-preview',
  },
  {
    name: 'plan.vsdx',
    bytes: blankDrawing,
    add: { type: 'shape.insert', pageId: 0, ...CORNER },
    move: { type: 'elements.move', pageId: 0, elementIds: ['shape-new-1'], dx: 300, dy: 0 },
    read: { type: 'elements.get', pageId: 0 },
    // The page's box stands in for the shape's here: the shape lies at 0, 0, so both have the same
    // upper left corner.
    grip: (page: Page) => page.locator('.qrn-kit-vsdx-viewer__page:visible'),
    panel: '.qrn-kit-vsdx-editor__stencil-content',
  },
])('$name: what a person drags stays with the pointer when an application moves it', async (format, { openPage }) => {
  const page = await openPage({ locale: 'en' })
  const buffer = Buffer.from(format.bytes())
  await page.locator('input[type=file]').first().setInputFiles({ name: format.name, mimeType: '', buffer })
  // The write is repeated until it answers. Answers are missing only as long as nothing was
  // executed, so one shape is added.
  await expect.poll(() => runIn(page, format.add, true)).toBeDefined()
  // On a slow machine panels still come and push the page aside.
  await page.locator(format.panel).first().waitFor()
  // NaN equals nothing, not even itself, so the first measurement never counts as standing still
  // and at least two are needed.
  let [x, y] = [Number.NaN, Number.NaN]
  const staysInPlace = async () => {
    const last = [x, y]
    const box = (await format.grip(page).boundingBox())!
    ;[x, y] = [box.x, box.y]
    return x === last[0] && y === last[1]
  }
  await expect.poll(staysInPlace, { interval: 300 }).toBe(true)
  await page.mouse.move(x + 10, y + 10)
  await page.mouse.down()
  await page.mouse.move(x + 40, y + 40, { steps: 3 })
  // This comes between pressing and letting go, so the application moves the very shape that the
  // person is holding.
  await runIn(page, format.move, true)
  await page.mouse.move(x + 60, y + 60, { steps: 3 })
  await page.mouse.up()
  // Takes the first x that follows the shape's id, so `"a"` and later `"x":52.5` give 52.5.
  // Without a match the result is NaN, which passes neither comparison below.
  const left = async () =>
    Number(/"(?:a|shape-new-1)".*?"x":(-?[\d.]+)/.exec((await runIn(page, format.read, false))!)?.[1])
  // Where the application has moved it until it is let go.
  await expect.poll(left).toBeLessThan(250)
  // The pointer went from 10 to 60 pixels, which puts the shape well short of the 300 of the
  // application's move. More than 20 shows that the drag wasn't lost either.
  expect(await left()).toBeGreaterThan(20)
})

test('a connected application reads a PDF, which it may not change', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const file = { name: 'report.pdf', mimeType: '', buffer: Buffer.from(samplePdf()) }
  await page.locator('input[type=file]').first().setInputFiles(file)
  const read = () =>
    page.evaluate(async () => {
      const agent = (window as unknown as { vornhallAgent: AgentLink }).vornhallAgent
      const [document] = agent.listDocuments()
      const context = document && (await agent.getContext(document.artifactId))
      if (!context?.ok) return undefined
      const { commands } = context.value.manifest as { readonly commands: readonly { readonly effect: string }[] }
      // This text can't contain what the poll waits for, so a PDF that offers a command for
      // writing fails the test.
      if (commands.some(({ effect }) => effect === 'write')) return 'It offers changes.'
      const request = { operationId: crypto.randomUUID(), commands: [{ type: 'pages.text', from: 1, to: 2 }] }
      return JSON.stringify(await agent.execute(document!.artifactId, request))
    })
  await expect.poll(read).toContain('Second page')
})

test('a write that an application repeats after the page was loaded anew is not done twice', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const buffer = Buffer.from(createPackage({ body: body('The quay') }))
  const file = { name: 'report.docx', mimeType: '', buffer }
  const openFile = () => page.locator('input[type=file]').first().setInputFiles(file)
  const run = (request: object) =>
    page.evaluate(async (wanted) => {
      const agent = (window as unknown as { vornhallAgent: AgentLink }).vornhallAgent
      const [document] = agent.listDocuments()
      if (!document || !(await agent.getContext(document.artifactId)).ok) return undefined
      const answer = await agent.execute(document.artifactId, wanted as never)
      // Errors are returned as text and not thrown, because one of the calls below expects a
      // refusal.
      return JSON.stringify(answer.ok ? answer.value.result : answer.error)
    }, request)
  // The fixed `operationId` marks a later request as the same one. It is sent again unchanged,
  // with revision 0, although the document has moved on by then.
  const write = { operationId: 'once', baseRevision: 0, commands: [{ type: 'paragraph.insert', text: 'Harbour' }] }
  const read = () => run({ commands: [{ type: 'document.text.get' }] })
  await openFile()
  await expect.poll(read).toContain('quay')
  // Taken before the write, so that the wait after it has an older state to compare with. The
  // reload must not come before the change is kept.
  const before = await lastKept(page, 'snapshots')
  const answer = await run(write)
  await keptAfter(page, 'snapshots', before)

  await page.reload()
  await openFile()
  const restore = page.getByRole('button', { name: 'Restore' })
  await restore.waitFor()
  // It would be lost with the document that is restored.
  expect(await run({ ...write, operationId: 'early' })).toContain('PersonIsDeciding')
  await restore.click()
  await expect.poll(read).toContain('Harbour')
  // The repeated request gets the first answer again, word for word, and the count below shows
  // that no second paragraph came with it.
  expect(await run(write)).toBe(answer)
  expect((await read())!.match(/Harbour/g)).toHaveLength(1)
})
