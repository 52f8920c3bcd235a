/*
 * Drives the real text editing with two typists, each with a kernel session and coauthoring client
 * of their own, who meet in one shared test service. Letters go straight into the page's text node
 * and are announced by events, so they reach the deck through the editor's own listeners, flushes
 * and merges. What a typist has is read from the session's document and not from the page. The
 * page follows only when `draw` is called, so it may lag behind the document for as long as the
 * test wants.
 */
import { test } from 'vitest'
import { computed, effectScope, ref, shallowRef } from 'vue'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/pptx'
import { TestService } from '../../../core/collaboration/service.fixture'
import { Deck } from '../../../kernels/pptx/kernel.fixture'
import { standStill, type Typist, typeInAllOrders } from '../../../ui/document/typing-orders.fixture'
import { CoauthoringSession } from '../../collaboration'
import { type EditorAction, paragraphText } from '../../model'
import { applyEditorActions, PptxKernelSession } from '../../session'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { useTextEditing } from './text-editing'
import { useDeckTexts } from './typed-texts'

const { cleanups, cleanUp } = standStill()

const slideId = '256'
const node = (name: string, parent?: Node) => {
  const made = document.createElement(name)
  parent?.appendChild(made)
  return made
}

/** Somebody who types into the title, and sees changes of the slide only when the test draws it. */
function join(service: TestService, source: Uint8Array, name: string, isAtStart: boolean): Typist {
  // `slice` copies the bytes, so the two sessions never share a buffer.
  const session = PptxKernelSession.open(OfficeKernelInstance.from(createKernel), source.slice(), name)
  const shown = shallowRef(session.peekDocument())
  const message = ref('')
  session.subscribe((change) => (shown.value = change.document))
  const deck = {
    session: ref(session),
    document: shown,
    revision: ref(0),
    message,
    isEditable: ref(true),
    // Typed letters go into the deck before other actions do. When the editing itself is writing,
    // this flush returns at once, so the two don't call each other endlessly.
    run(actions: readonly EditorAction[]) {
      editing.flush()
      message.value = ''
      try {
        return applyEditorActions(session, actions)
      } catch (error) {
        message.value = String(error)
        // The editing takes `undefined` for a refused change.
        return undefined
      }
    },
  } as unknown as DeckBinding
  const elementId = shown.value.slides[0]!.elements[0]!.id
  const selection = { slide: computed(() => shown.value.slides[0]), elementIds: ref([elementId]) }
  const scope = effectScope()
  const typed = scope.run(() => useDeckTexts(deck))!
  const editing = scope.run(() => useTextEditing(deck, selection as unknown as DeckSelection, typed, () => {}))!

  const text = () => {
    const [title] = shown.value.slides[0]!.elements
    return title?.type === 'text' ? title.paragraphs.map(paragraphText).join('\n') : ''
  }
  let drawn: HTMLElement
  // Builds a new tree each time. While the text is open, `follow` compares it with the copy being
  // typed into; otherwise it does nothing.
  const draw = () => {
    drawn = node('div')
    const host = node('div', drawn)
    host.className = 'qrn-kit-pptx-text'
    node('span', node('p', host)).textContent = text()
    editing.follow()
  }
  const layer = node('div', document.body)
  editing.attach({ layer, elementNode: () => drawn, nameOf: () => 'Title', focus() {} })
  const client = new CoauthoringSession(session, service.join(name, { baseRevision: 0 }), {
    leaseIdleMs: 400,
    onRollback: (id) => typed.takeBack(id),
  })
  // Stopping the scope closes the editing, which empties the layer, so the layer goes last.
  cleanups.push(() => {
    void client.leave()
    scope.stop()
    layer.remove()
  })

  // Looked up anew for each use, because `follow` may replace the nodes in the host.
  const letters = () => layer.querySelector('[data-editor-editing] span')!.firstChild as Text
  // Drawing comes first: `begin` copies the drawn element.
  const open = () => {
    draw()
    editing.begin({ slideId, elementId }, 'end')
  }
  let isComposing = false
  const compose = (isOn: boolean) => {
    isComposing = isOn
    // Without `data` its length is 0, so the end of a composition writes nothing at once but
    // starts the pause.
    letters().parentElement!.dispatchEvent(
      new CompositionEvent(isOn ? 'compositionstart' : 'compositionend', { bubbles: true }),
    )
  }
  // Sends no `compositionend`: `end` writes even letters that are still being composed.
  const close = () => {
    isComposing = false
    editing.end()
  }
  const whenOpen = (act: () => void) => () => {
    if (!editing.place.value) open()
    act()
  }
  return {
    name,
    text,
    draw,
    isBusy: () => typed.isWaiting.value || client.pending > 0,
    toggle: () => (editing.place.value ? close() : open()),
    compose: whenOpen(() => compose(!isComposing)),
    stopComposing: () => isComposing && compose(false),
    type: (letter: string) =>
      whenOpen(() => {
        letters().insertData(isAtStart ? 0 : letters().length, letter)
        letters().parentElement!.dispatchEvent(new InputEvent('input', { bubbles: true }))
      })(),
    /** False where others are at work. */
    paste(letter: string): boolean {
      if (isComposing || !editing.place.value) return false
      const before = text()
      document.getSelection()!.collapse(letters(), isAtStart ? 0 : letters().length)
      editing.insert(letter)
      // An insertion goes through the deck at once, so unchanged text means it was refused.
      return text() !== before
    },
  }
}

test('no letter is lost, in whatever order two people type, and answers, refusals and drawings come', async () => {
  const base = Deck.create()
  // Has to match `begin` below, as both typists open these saved bytes.
  base.run({ type: 'rewriteSlideText', slideId, elementId: base.model.slides[0]!.elements[0]!.id, text: 'Harbour' })
  const source = base.kernel.save()
  await typeInAllOrders({
    format: 'pptx',
    count: 600,
    begin: 'Harbour',
    join: (service, name, isAtStart) => join(service, source, name, isAtStart),
    cleanUp,
  })
})
