/*
 * Gives connected applications an API for the open drawing and replaces it whenever the session
 * changes. The callbacks handed to the API read the editor when they are called, so page,
 * selection and access are current. Before actions apply, `assertTypingStays` tries them on the
 * session and refuses those that would take away what a person is working on. Content is moved by
 * an adapter that copies and pastes through the editor's clipboard. `revealElements` serves
 * requests to show something, reads that are followed, and the return to the person's place after
 * a transfer.
 */
import { onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import {
  type AiCommandInput,
  type AiContentTransferStore,
  aiError,
  type AiResourceOptions,
  personWritingConflict,
} from '@/core/ai'
import { createElementTransferAdapter } from '@/ui/canvas'
import { type DocumentFrameState, unlessSomebodyTypes } from '@/ui/document'
import type { VsdxStencil } from '../model'
import { createVsdxAiApi, type VsdxAiApi } from '../session'
import { BUILT_IN_STENCILS } from '../stencils'
import type { DiagramEditor } from './editor-context'
import { PASTED_FORMATS, type PastePlace } from './transfer/clipboard'
import { PICTURE_TYPES } from './transfer/pictures'
import { seenTextIn } from './typed-texts'

type Ports = Pick<
  DiagramEditor,
  'session' | 'selection' | 'page' | 'pages' | 'openPage' | 'isReadOnly' | 'stage' | 'clipboard' | 'presence'
>

interface DrawingAiOptions {
  readonly fileName: () => string
  /** Those that the host brings. */
  readonly stencils: () => readonly VsdxStencil[]
  readonly resourceOptions: () => AiResourceOptions | undefined
  readonly transferStore: () => AiContentTransferStore | undefined
  /** Whether somebody is in a dialog or a field about the selected elements. */
  readonly isAboutSelection: () => boolean
  readonly showReads: DocumentFrameState['showReads']
}

interface ReadPlace {
  readonly type?: string
  readonly pageId?: number
  readonly elementIds?: readonly string[]
  readonly elementId?: string
}

/** Shows elements to the reader. */
export function revealElements(
  { pages, page, openPage, selection }: Pick<Ports, 'pages' | 'page' | 'openPage' | 'selection'>,
  { pageId, elementIds = [] }: { readonly pageId?: number; readonly elementIds?: readonly string[] },
) {
  const target = { pageId, elementIds }
  // A missing `pageId` ends here as well, since no page has it; that is why the assertion below
  // holds.
  if (!pages.value.some(({ id }) => id === pageId)) {
    return { revealed: false, selected: false, target, reason: 'Target page is not present in the current drawing.' }
  }
  // The page has to be open before its elements are selected, and one that is open already isn't
  // opened again.
  if (page.value?.id !== pageId) openPage(pageId!)
  selection.select(elementIds, { single: true })
  // `revealed` speaks of the page and `selected` of the elements, so an empty list can give true
  // and false.
  return { revealed: true, selected: selection.elementIds.value.length > 0, target }
}

/** The commands by which connected applications work on the open drawing. */
export function useDrawingAi(editor: Ports, options: DrawingAiOptions): Readonly<ShallowRef<VsdxAiApi | undefined>> {
  const ai = shallowRef<VsdxAiApi>()
  // A single `elementId` becomes a list of one, but `elementIds` wins if both are given. A read
  // that names no page moves nothing.
  function follow({ pageId, elementId, elementIds = elementId === undefined ? [] : [elementId] }: ReadPlace) {
    if (pageId !== undefined) revealElements(editor, { pageId, elementIds })
  }

  // The part of the page in view, or undefined while there is no scroller.
  function visiblePart() {
    const { value: scroller } = editor.stage.scroller
    if (!scroller) return undefined
    const { left, top } = scroller.getBoundingClientRect()
    const { x, y } = editor.stage.toPage({ clientX: left, clientY: top })
    const { value: zoom } = editor.stage.zoom
    // Pixels of the screen become lengths on the page: 800 pixels at a zoom of 2 show 400.
    const size = { width: scroller.clientWidth / zoom, height: scroller.clientHeight / zoom }
    return { x: Math.max(0, x), y: Math.max(0, y), ...size }
  }

  interface TransferTarget extends AiCommandInput {
    readonly pageId?: number
    readonly x?: number
    readonly y?: number
  }
  // Handed from `focus` to `paste`, so `focus` has to run first.
  let corner: PastePlace | undefined
  const transferAdapter = () =>
    createElementTransferAdapter<TransferTarget>({
      accept: () => [...PASTED_FORMATS, 'text/html', 'text/plain', ...PICTURE_TYPES],
      // Gives the clipboard's empty answer back as it is when there is nothing to copy, so no
      // summary is made.
      capture() {
        const formats = editor.clipboard.content()
        const { length } = editor.selection.elementIds.value
        return formats && { formats, summary: `${length} shapes from ${options.fileName()}` }
      },
      readOnly: () => editor.isReadOnly.value,
      // Returns a check for later: it holds while the same session is open, the target page is
      // shown and the drawing can be written to. Without a target page, the one open at this
      // moment counts.
      captureOperation({ pageId = editor.page.value?.id }) {
        const { value: session } = editor.session
        return () => editor.session.value === session && editor.page.value?.id === pageId && !editor.isReadOnly.value
      },
      keepPlace() {
        // Refused while a caret stands in a text, because the transfer may turn the page under the
        // person.
        if (editor.presence.texts.carets().length > 0) throw personWritingConflict(aiError, { isOpen: true })
        // Taken now, as the transfer changes both; the returned function goes back to them.
        const [pageId, elementIds] = [editor.page.value?.id, editor.selection.elementIds.value]
        return () => void revealElements(editor, { ...(pageId !== undefined && { pageId }), elementIds })
      },
      focus: unlessSomebodyTypes(({ pageId, x, y }) => {
        // One coordinate is enough, and the other becomes 0: x of 40 alone gives 40, 0. With
        // neither, the corner of an earlier transfer is cleared.
        corner = x === undefined && y === undefined ? undefined : { x: x ?? 0, y: y ?? 0, isCorner: true }
        if (pageId !== undefined && pageId !== editor.page.value?.id) editor.openPage(pageId)
      }, 'inserted'),
      elementIds: () => editor.page.value?.elements.map(({ id }) => id) ?? [],
      paste: (content) => editor.clipboard.paste(content, corner),
      messages: {
        readOnly: 'The drawing is read-only.',
        retired: 'The drawing operation was retired.',
        declined: 'The drawing declined the transferred content at this location.',
      },
    })

  // Runs synchronously with the change of session, so code after it doesn't meet the old API. It
  // isn't immediate, so `useDrawingAi` has to be called before the session is set.
  watch(
    editor.session,
    (session) => {
      // Closed while it can still be reached, before the new one takes its place.
      ai.value?.close()
      if (!session) return void (ai.value = undefined)
      const resourceOptions = options.resourceOptions()
      const store = options.transferStore()
      const api = createVsdxAiApi(session, {
        access: () => (editor.isReadOnly.value ? 'read' : 'readWrite'),
        takeInTyping: () => editor.presence.texts.flush(),
        // Throws if the actions would remove a text with a person's caret or, while a dialog or
        // field is about the selection, one of the selected elements.
        assertTypingStays(actions) {
          const isTakenAway = editor.presence.texts.isTakenAway((place) => {
            const { pages, pageIds } = session.probe(actions)
            // The probed pages stand first, so the changed version of a page is found before the
            // current one. A page that the actions delete gives undefined.
            return pageIds.includes(place.pageId) ? seenTextIn([...pages, ...session.peekPages()], place) : undefined
          })
          // However long they pause, a text with their caret stays.
          if (isTakenAway) throw personWritingConflict(aiError, { isOpen: !editor.presence.texts.isTyping })
          const { value: chosen } = editor.selection.elementIds
          // A mere selection doesn't hold the actions up.
          if (chosen.length === 0 || !options.isAboutSelection()) return
          const { pages, pageIds } = session.probe(actions)
          const { id } = editor.page.value!
          const now = pageIds.includes(id) ? [...pages, ...session.peekPages()].find((one) => one.id === id) : undefined
          // If the page itself would go, this set is empty and each chosen element counts as lost.
          const left = new Set(now?.elements.map((element) => element.id))
          if (chosen.some((elementId) => !left.has(elementId))) throw personWritingConflict(aiError, { isOpen: true })
        },
        isPersonTyping: () => editor.presence.texts.isTyping,
        stencils: [...BUILT_IN_STENCILS, ...options.stencils()],
        reveal: unlessSomebodyTypes((request) => revealElements(editor, request)),
        selection: () => ({
          tab: options.fileName(),
          ...(editor.page.value && { pageId: editor.page.value.id }),
          elementIds: editor.selection.elementIds.value,
          primaryElementId: editor.selection.elementIds.value[0],
          groupEdit: false,
          zoom: editor.stage.zoom.value,
          viewport: visiblePart(),
        }),
        ...(resourceOptions && { resourceOptions }),
        ...(store && { transfer: { store, adapter: transferAdapter() } }),
      })
      // What `showReads` returns is published, not the bare API, so that reads can pass through
      // `follow`.
      ai.value = options.showReads(api, follow)
    },
    { flush: 'sync' },
  )
  // The watcher ends with its scope, so the last API has to be closed here.
  onScopeDispose(() => ai.value?.close())
  return ai
}
