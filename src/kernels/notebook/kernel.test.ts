/*
 * Runs the notebook kernel through its requests, as a caller would, and compares the states that
 * come back. The helper `open` remembers the last reply, so each request carries the revision that
 * the kernel expects. The tests cover history, saving, the dirty flag, refused edits and the time
 * that one stroke takes.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { createNotebook, draftPage, type NotebookDocument, type NotebookElement } from '@/notebook/model'
import { createKernel } from './index'

interface State {
  readonly document: NotebookDocument
  readonly revision: number
  readonly dirty: boolean
  readonly canUndo: boolean
  readonly canRedo: boolean
}

/**
 * Strokes with the same count differ only in their id. The heights start again below 500: point 71
 * is at 497, point 72 at 4.
 */
const stroke = (id: string, count = 2): NotebookElement => ({
  id,
  kind: 'stroke',
  tool: 'pen',
  color: '#222b40',
  width: 2,
  opacity: 1,
  pressure: true,
  points: Array.from({ length: count }, (_, index) => ({ x: index + 0.125, y: (index * 7) % 500, pressure: 0.5 })),
})

/**
 * `members` are spread last, so a test can send a wrong `baseRevision` on purpose. When a request
 * throws, the assignment doesn't happen and the last good state stays.
 */
function open(document = createNotebook('Trip', true)) {
  const kernel = OfficeKernelInstance.from(createKernel)
  let state = kernel.request<State>({ op: 'init', document })
  const run = (op: string, members: object = {}) =>
    (state = kernel.request<State>({ op, baseRevision: state.revision, ...members }))
  // Edits a draft of the first page's first layer, so the documents that a test has kept aside
  // aren't altered.
  const change = (edit: (elements: NotebookElement[]) => void) => {
    const page = draftPage(state.document.pages[0]!)
    edit(page.layers[0]!.elements)
    return run('replacePage', { pageId: page.id, page })
  }
  return { kernel, run, change, state: () => state }
}

test('edits, undo and redo agree with a plain list of documents, and survive saving', () => {
  const notebook = open()
  const states = [notebook.state().document]
  let at = 0
  let seed = 7
  // A fixed seed makes each run the same. The first number is 7 * 48271 = 337897, which gives kind
  // 2; as the page is still empty, a stroke is added instead of removed.
  const random = (most: number) => (seed = (seed * 48271) % 2147483647) % most
  for (let step = 0; step < 150; step++) {
    const kind = random(5)
    if (kind === 0 && at > 0) {
      notebook.run('undo')
      at--
    } else if (kind === 1 && at < states.length - 1) {
      notebook.run('redo')
      at++
    } else {
      notebook.change((elements) => {
        if (kind === 2 && elements.length) elements.splice(random(elements.length), 1)
        else elements.push(stroke(`s${step}`))
      })
      // A new edit drops what could be redone. At place 2 of five states, the new one goes to
      // place 3 and the old states 3 and 4 are gone.
      states.splice(++at, Infinity, notebook.state().document)
    }
    // Compares identity: undo and redo must bring back the very same object, not an equal one.
    expect(notebook.state().document).toBe(states[at])
  }
  expect(notebook.kernel.request({ op: 'historyTexts', mostHistory: 0 })).toMatchObject({ history: undefined })
  const text = new TextEncoder().encode(JSON.stringify(notebook.state().document))
  const texts = { notebook: text, ...notebook.kernel.request<object>({ op: 'historyTexts' }) }
  notebook.kernel.request({ op: 'initSave', texts })
  const bytes = notebook.kernel.save()
  const again = OfficeKernelInstance.from(createKernel)
  let state = again.open<State>(bytes)
  // Objects read from a file are new, so here only their content is compared. The last round
  // undoes once more at the oldest state, which must do no harm.
  for (let step = at; step >= 0; step--) {
    expect(state.document).toEqual(states[step])
    state = again.request<State>({ op: 'undo', baseRevision: state.revision })
  }
  expect(state.canUndo).toBe(false)
})

test('work that came back after a crash is unsaved, and no undo takes it away', () => {
  const { run, change } = open()
  change((elements) => elements.push(stroke('a')))
  expect(run('forgetSteps')).toMatchObject({ dirty: true, canUndo: false })
  change((elements) => elements.push(stroke('b')))
  expect(run('undo').document.pages[0]!.layers[0]!.elements.map(({ id }) => id)).toEqual(['a'])
})

test('equal content is no step, and the saved state is clean again after undo and redo', () => {
  const { run, change, state } = open()
  change((elements) => elements.push(stroke('a')))
  const { revision, document } = state()
  change((elements) => elements.splice(0, 1, stroke('a')))
  expect(state()).toMatchObject({ revision, dirty: true })
  expect(state().document).toBe(document)
  // Marking an older revision as saved must not make the newer one clean.
  run('markSaved', { revision: revision - 1 })
  expect(state().dirty).toBe(true)
  run('markSaved', { revision })
  // The calls run from left to right: clean as saved, dirty after undo, clean again once redo is
  // back at the saved revision.
  expect([state().dirty, run('undo').dirty, run('redo').dirty]).toEqual([false, true, false])
})

test.each<[string, (notebook: ReturnType<typeof open>) => void, string]>([
  ['an older revision', ({ run }) => run('undo', { baseRevision: 5 }), 'changed meanwhile'],
  [
    'a removed page',
    ({ run, state }) => run('replacePage', { pageId: '?', page: state().document.pages[0] }),
    'removed',
  ],
  [
    'changes while read-only',
    ({ run, change }) => {
      run('readonly', { value: true })
      change((elements) => elements.push(stroke('a')))
    },
    'This notebook is read-only.',
  ],
  [
    'an id twice',
    ({ change }) => change((elements) => elements.push(stroke('a'), stroke('a'))),
    'Invalid or unsupported',
  ],
])('refuses %s and stays as it was', (_, act, message) => {
  const notebook = open()
  const { document } = notebook.state()
  expect(() => act(notebook)).toThrow(message)
  // This undo sends the revision of the last good reply, so it would be refused if the failed edit
  // had moved the revision on.
  expect(notebook.run('undo').document).toBe(document)
})

test('a stroke on a full page costs its own points', () => {
  const { change } = open()
  change((elements) => elements.push(...Array.from({ length: 2000 }, (_, index) => stroke(`full${index}`, 40))))
  for (let index = 0; index < 20; index++) change((elements) => elements.push(stroke(`warm${index}`, 40)))
  // The fastest, because others work on the same machine.
  let fastest = Infinity
  // The page already holds 2020 strokes of 40 points. The earlier 20 strokes warm the code up and
  // aren't measured.
  for (let index = 0; index < 50; index++) {
    const start = performance.now()
    change((elements) => elements.push(stroke(`new${index}`, 40)))
    fastest = Math.min(fastest, performance.now() - start)
  }
  console.info(`${fastest.toFixed(2)} ms for a stroke`)
  expect(fastest).toBeLessThan(12)
})
