/*
 * Runs editor controllers against a test service to check that typing kept out of a shared
 * document gets in later, with no letter lost and no word torn apart. Opening a client ties its
 * reports of kept-out and refused typing to the store of waiting texts. One test hands two such
 * typists to a fixture that tries many orders of events; the other plays a single order by hand,
 * with one writer disconnected.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { TestService } from '../../../core/collaboration/service.fixture'
import { body, openDocument } from '../../../kernels/docx/document.fixture'
import { standStill, turns, type Typist, typeInAllOrders } from '../../../ui/document/typing-orders.fixture'
import { DocxCollaboration } from '@/word/collaboration'
import { inlineLength, paragraphsOf, paragraphText, WordEditorError } from '@/word/model'
import { createWordEditorController } from '@/word/session'
import { useDocxTypedTexts } from './typed-texts'

const { cleanups, cleanUp } = standStill()

const source = openDocument(body('Harbour')).save()

async function open(service: TestService, name: string, leases: { readonly idleReleaseMs?: number } = {}) {
  const controller = createWordEditorController()
  await controller.loadView(source.slice())
  controller.setDefaultActor({ id: name, name })
  const scope = effectScope()
  // The client and the waiting texts need each other. The getter names a constant declared below,
  // so it must not be called before that declaration has run.
  const typed = scope.run(() => useDocxTypedTexts(controller, () => client))!
  const client: DocxCollaboration = new DocxCollaboration(controller, service.join(name, { baseRevision: 0 }), {
    leases,
    onTypingKeptOut: (stretches) => typed.keep(stretches),
    onTypingRefused: (at, text) => typed.keepLetters(at, text),
  })
  cleanups.push(() => {
    void client.leave()
    scope.stop()
  })
  return { controller, client, typed }
}

/** Somebody who types into the document's first or last paragraph, and begins a new one after "e". */
async function join(service: TestService, name: string, isAtStart: boolean): Promise<Typist> {
  const { controller, client, typed } = await open(service, name, { idleReleaseMs: 400 })
  const attempt = (run: () => unknown) => {
    try {
      run()
    } catch (error) {
      // A refusal is an expected outcome here, since the letters may come back through the
      // client's callbacks; other errors still fail the test.
      if (!(error instanceof WordEditorError) || error.code !== 'PermissionDenied') throw error
    }
  }
  // Worked out anew for each command, because splits and other people's text move the first and
  // last paragraphs.
  const place = () => {
    const paragraphs = paragraphsOf(controller.getDocument())
    const paragraph = isAtStart ? paragraphs[0]! : paragraphs.at(-1)!
    return { blockId: paragraph.id, offset: isAtStart ? 0 : inlineLength(paragraph.children) }
  }
  return {
    name,
    // Joined without a separator, so that splitting a paragraph doesn't change the text that is
    // compared.
    text: () => paragraphsOf(controller.getDocument()).map(paragraphText).join(''),
    isBusy: () => typed.isWaiting.value || client.pending > 0,
    type(letter) {
      attempt(() => controller.execute({ type: 'text.insert', at: place(), text: letter }))
      // At the start both commands use offset 0, so the split leaves an empty paragraph in front
      // of the "e", and the next letter goes there.
      if (letter === 'e') attempt(() => controller.execute({ type: 'paragraph.split', at: place() }))
    },
  }
}

test('no letter is lost, in whatever order two people type into one paragraph, and answers and refusals come', () =>
  typeInAllOrders({
    format: 'docx',
    capabilities: ['docx-replay:8'],
    count: 300,
    begin: 'Harbour',
    join,
    cleanUp,
  }))

test('a word stays whole when what its writer had typed before comes in amid it', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const [ann, bob] = [await open(service, 'ann'), await open(service, 'bob')]
  const type = ({ controller }: typeof ann, text: string) =>
    controller.execute({ type: 'text.insert', at: controller.getSelection()!.focus, text })
  const blockId = paragraphsOf(bob.controller.getDocument())[0]!.id
  const end = { blockId, offset: 7 }
  for (const { controller } of [ann, bob]) {
    controller.execute({ type: 'selection.set', selection: { anchor: end, focus: end } })
  }
  const wait = async () => {
    // Twenty steps of 200 ms give 4000 ms, with pending promises getting their turns after each
    // step.
    for (let turn = 0; turn < 20; turn++) {
      vi.advanceTimersByTime(200)
      await turns()
    }
  }
  service.disconnect('ann')
  type(ann, ' lights ')
  type(bob, ' to')
  // This change starts from the text before " to", so it has to be merged with what the paragraph
  // says by now.
  bob.typed.keep([{ place: { blockIds: [blockId] }, from: 'Harbour', to: 'Old Harbour' }])
  await wait()
  service.reconnect('ann')
  await wait()
  // Typed at Bob's own selection, which must still stand behind "to" after "Old " and " lights "
  // have come in.
  type(bob, 'wn')
  await wait()
  for (const { controller } of [ann, bob]) {
    expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(['Old Harbour town lights '])
  }
})
