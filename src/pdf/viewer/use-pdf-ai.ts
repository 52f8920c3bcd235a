/*
 * Connects AI commands with the open document and keeps the place that the viewer marks. Commands
 * run through an API that is made on first use and kept for as long as the document stays the
 * same. That place is set in two ways: a command reveals it directly, or the answer of a command
 * names a place that is then followed. Both replace the same location, from which the marks and
 * the text place are computed.
 */
import { computed, nextTick, ref, shallowRef, type Ref, type ShallowRef } from 'vue'
import {
  type AiCommandInput,
  type AiContentTransferStore,
  type AiExecuteOptions,
  type AiReadIndicator,
  type AiReadState,
  type AiResourceOptions,
  createAiReadActivity,
  findAiResultLocator,
  hasAiReadCommand,
} from '@/core/ai'
import { unlessSomebodyTypes } from '@/ui/document'
import { createPdfAiApi, type PdfAi } from '../ai/api'
import type { PdfEditingHost } from '../ai/editing-commands'
import type { PdfSelection } from '../comments/use-pdf-comments'
import type { PdfBox } from '../document/box'
import type { PdfViewerDocument } from '../document/open-document'
import { type PdfLocation, readPdfLocation } from './location'

export interface PdfAiPorts {
  readonly document: Readonly<ShallowRef<PdfViewerDocument | undefined>>
  readonly documentName: () => string
  readonly resourceOptions: () => AiResourceOptions | undefined
  readonly transferStore: () => AiContentTransferStore | undefined
  readonly editing: () => PdfEditingHost | undefined
  readonly activePage: () => number
  readonly selection: () => PdfSelection | undefined
  /** Whether people are shown what is read. */
  readonly isFollowing: () => boolean
  readonly describeRead: (state: AiReadState) => string
  goToPage(page: number, top?: number): void
}

/** The commands by which connected applications read the document, and the places that they point at. */
export function usePdfAi(ports: PdfAiPorts) {
  const location = shallowRef<PdfLocation>()
  /** The page that was just shown; it lights up for a moment. */
  const flashing = ref(0)
  const reading: Ref<AiReadIndicator | undefined> = ref()
  const activity = createAiReadActivity({
    label: ports.describeRead,
    onChange: (indicator) => (reading.value = indicator),
  })
  // The API together with the document it was made for, so that a change of document can be
  // noticed.
  let open: { readonly document: PdfViewerDocument; readonly api: PdfAi } | undefined

  async function show(next: PdfLocation) {
    location.value = next
    const [{ page, rects }] = next.regions as [PdfLocation['regions'][number]]
    ports.goToPage(page, rects[0]?.y)
    // Going through 0 with a tick between makes the value change even when the same page is shown
    // twice in a row; setting the same number again would trigger nothing.
    flashing.value = 0
    await nextTick()
    flashing.value = page
  }

  function reveal({ pageNumber, bbox, highlight, text, start, end }: AiCommandInput) {
    const page = pageNumber as number
    const box = bbox as PdfBox | undefined
    // Highlighting is on unless it is switched off explicitly, but it needs a box: a page number
    // alone only scrolls there and clears the earlier mark.
    const highlighted = highlight !== false && !!box
    const passage = typeof text === 'string' && text ? text : undefined
    if (highlighted) {
      const place = { pageNumber: page, bbox: box, text: passage ?? '', start: Number(start ?? 0) }
      location.value = { regions: [{ page, rects: [box] }], ...(passage && { text: place }) }
    } else location.value = undefined
    ports.goToPage(page, box?.y)
    const locator = { page, ...(box && { rects: [box] }) }
    // The span is reported only when both ends are known, while the place above takes a missing
    // start as 0.
    const span = start !== undefined && end !== undefined ? { start, end } : {}
    const mark = { locator, type: 'text', ...(passage && { text: passage }), ...span }
    return { pageNumber: page, highlighted, location: { locator, ...(highlighted && { highlights: [mark] }) } }
  }

  function api(): PdfAi {
    const { value: document } = ports.document
    if (!document) throw new Error('The PDF is still loading.')
    // Another document closes the old API and makes a new one. The name, resource options,
    // transfer store and editing host are read just once, here, so later changes to them don't
    // reach an API that exists already. The active page and the selection are handed over as
    // functions and can be asked for anew.
    if (open?.document !== document) {
      open?.api.close()
      const [resourceOptions, transferStore, editing] = [
        ports.resourceOptions(),
        ports.transferStore(),
        ports.editing(),
      ]
      const made = createPdfAiApi(document, {
        documentName: ports.documentName(),
        ...(resourceOptions && { resourceOptions }),
        ...(transferStore && { transferStore }),
        ...(editing && { editing }),
        getActivePage: ports.activePage,
        getSelection: ports.selection,
        reveal: unlessSomebodyTypes(reveal),
      })
      open = { document, api: made }
    }
    return open.api
  }

  function follow(answer: unknown) {
    const found = ports.isFollowing() && findAiResultLocator(answer)
    // Without a document the page count is 0. When following is off, or the answer holds no usable
    // place, nothing moves and the current marks stay.
    const place = found && readPdfLocation(found, ports.document.value?.pageCount ?? 0)
    return place ? show(place) : undefined
  }

  return {
    reading,
    flashing,
    /** What is marked on each page. */
    marks: computed(() => new Map(location.value?.regions.map(({ page, rects }) => [page, rects]))),
    textPlace: computed(() => location.value?.text),
    commands: {
      getManifest: () => api().getManifest(),
      execute(commands: AiCommandInput | readonly AiCommandInput[], options?: AiExecuteOptions) {
        // Whether a command reads is decided from the manifest, so the API is needed before the
        // activity starts; while the PDF is loading this throws at once.
        const isRead = hasAiReadCommand(commands, api().getManifest().commands)
        return activity.run(isRead, () => api().execute(commands, options), follow)
      },
    },
    reset() {
      location.value = undefined
    },
    close: () => open?.api.close(),
  }
}
