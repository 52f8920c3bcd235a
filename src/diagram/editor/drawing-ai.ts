import { onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import {
  type AiCommandInput,
  type AiContentTransferStore,
  type AiReadIndicator,
  type AiReadState,
  type AiResourceOptions,
  createAiReadActivity,
  findAiResultLocator,
  hasAiReadCommand,
} from '@/core/ai'
import { createElementTransferAdapter } from '@/ui/canvas'
import type { VsdxStencil } from '../model'
import { createVsdxAiApi, type VsdxAiApi } from '../session'
import { BUILT_IN_STENCILS } from '../stencils'
import type { DiagramEditor } from './editor-context'
import { PASTED_FORMATS, type PastePlace } from './transfer/clipboard'
import { PICTURE_TYPES } from './transfer/pictures'

type Ports = Pick<
  DiagramEditor,
  'session' | 'selection' | 'page' | 'pages' | 'openPage' | 'isReadOnly' | 'stage' | 'clipboard'
>

interface DrawingAiOptions {
  readonly fileName: () => string
  /** Those that the host brings. */
  readonly stencils: () => readonly VsdxStencil[]
  readonly resourceOptions: () => AiResourceOptions | undefined
  readonly transferStore: () => AiContentTransferStore | undefined
  readonly describeRead: (state: AiReadState) => string
  /** Whether people are shown what is read. */
  readonly isFollowing: () => boolean
}

interface DrawingAi {
  readonly api: Readonly<ShallowRef<VsdxAiApi | undefined>>
  /** For the status bar, from the first time that an application reads. */
  readonly reading: Readonly<ShallowRef<AiReadIndicator | undefined>>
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
  if (!pages.value.some(({ id }) => id === pageId)) {
    return { revealed: false, selected: false, target, reason: 'Target page is not present in the current drawing.' }
  }
  if (page.value?.id !== pageId) openPage(pageId!)
  selection.select(elementIds, { single: true })
  return { revealed: true, selected: selection.elementIds.value.length > 0, target }
}

/** The commands by which connected applications work on the open drawing. */
export function useDrawingAi(editor: Ports, options: DrawingAiOptions): DrawingAi {
  const ai = shallowRef<VsdxAiApi>()
  const reading = shallowRef<AiReadIndicator>()
  const activity = createAiReadActivity({
    label: options.describeRead,
    onChange: (indicator) => (reading.value = indicator),
  })

  function follow(answer: unknown, asked: readonly ReadPlace[]) {
    if (!options.isFollowing()) return
    const found = findAiResultLocator(answer)
    const place = found ? (found.locator as ReadPlace) : asked.at(-1)
    if (place?.pageId === undefined) return
    const { pageId, elementId, elementIds = elementId === undefined ? [] : [elementId] } = place
    revealElements(editor, { pageId, elementIds })
  }

  /** People see when applications read their drawing. */
  function showReads(api: VsdxAiApi): VsdxAiApi {
    const execute = api.executeCommands.bind(api)
    const { commands: known } = api.getCommandManifest()
    api.executeCommands = (input, executing) => {
      const asked = [input].flat().filter((one) => hasAiReadCommand(one, known))
      return activity.run(
        asked.length > 0,
        () => execute(input, executing),
        (answer) => follow(answer, asked),
      )
    }
    return api
  }

  function visiblePart() {
    const { value: scroller } = editor.stage.scroller
    if (!scroller) return undefined
    const { left, top } = scroller.getBoundingClientRect()
    const { x, y } = editor.stage.toPage({ clientX: left, clientY: top })
    const { value: zoom } = editor.stage.zoom
    const size = { width: scroller.clientWidth / zoom, height: scroller.clientHeight / zoom }
    return { x: Math.max(0, x), y: Math.max(0, y), ...size }
  }

  interface TransferTarget extends AiCommandInput {
    readonly pageId?: number
    readonly x?: number
    readonly y?: number
  }
  let corner: PastePlace | undefined
  const transferAdapter = () =>
    createElementTransferAdapter<TransferTarget>({
      accept: () => [...PASTED_FORMATS, 'text/html', 'text/plain', ...PICTURE_TYPES],
      capture() {
        const formats = editor.clipboard.content()
        const { length } = editor.selection.elementIds.value
        return formats && { formats, summary: `${length} shapes from ${options.fileName()}` }
      },
      readOnly: () => editor.isReadOnly.value,
      captureOperation({ pageId = editor.page.value?.id }) {
        const { value: session } = editor.session
        return () => editor.session.value === session && editor.page.value?.id === pageId && !editor.isReadOnly.value
      },
      focus({ pageId, x, y }) {
        corner = x === undefined && y === undefined ? undefined : { x: x ?? 0, y: y ?? 0, isCorner: true }
        if (pageId !== undefined && pageId !== editor.page.value?.id) editor.openPage(pageId)
      },
      elementIds: () => editor.page.value?.elements.map(({ id }) => id) ?? [],
      paste: (content) => editor.clipboard.paste(content, corner),
      messages: {
        readOnly: 'The drawing is read-only.',
        retired: 'The drawing operation was retired.',
        declined: 'The drawing declined the transferred content at this location.',
      },
    })

  watch(
    editor.session,
    (session) => {
      ai.value?.close()
      if (!session) return void (ai.value = undefined)
      const resourceOptions = options.resourceOptions()
      const store = options.transferStore()
      const api = createVsdxAiApi(session, {
        access: () => (editor.isReadOnly.value ? 'read' : 'readWrite'),
        stencils: [...BUILT_IN_STENCILS, ...options.stencils()],
        reveal: (request) => revealElements(editor, request),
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
      ai.value = showReads(api)
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => ai.value?.close())
  return { api: ai, reading }
}
