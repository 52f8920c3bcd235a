/*
 * Brings the places that hosts name into view and keeps what is lit up there. Each request reads
 * the current document, finds the block, object, control or zone, then hands selecting and
 * scrolling to the editor. The list of highlights and its timer are shared: whatever paints next
 * replaces both. The last zone is remembered so that stepping goes on from it, and a change of the
 * canvas document key clears all of this.
 */
import { onScopeDispose, shallowRef, type ShallowRef, watch } from 'vue'
import type { LocatorTarget } from '@/word/canvas'
import {
  childrenOf,
  findBlock,
  findTable,
  headerFooterPlacement,
  type InlineNode,
  paragraphsOf,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { nextZone } from '../zones/zone-navigation'
import { resolvedZones } from '../zones/zone-config'
import { type DocumentLocator, type LocatorHighlight, locatorTargets, resolveDocumentLocator } from './document-locator'

type HeaderFooterTarget = Parameters<typeof headerFooterPlacement>[1]

/** A list of what to highlight, or one thing; `highlight` alone lets the place light up for a moment. */
export type WantedHighlights = readonly LocatorHighlight[] | (LocatorHighlight & { readonly highlight?: boolean })

/** The way to places that hosts and applications name. Each answers whether the place is there. */
export interface DocxLocators {
  readonly locatorHighlights: ShallowRef<readonly LocatorTarget[]>
  scrollToLocator(locator: DocumentLocator | undefined, highlights?: WantedHighlights): Promise<boolean>
  clearLocatorHighlights(): void
  /** Lights a place up for a moment. */
  flashPlace(place: LocatorTarget): void
  /** "sdt" and the number of a content control, from 1. */
  scrollToCC(name: string): boolean
  scrollToCCById(id: string): boolean
  /** A picture by its relationship in the file, and by its paragraph's id there if it has several. */
  scrollToImageId(relationshipId: string, paraId?: string): Promise<boolean>
  revealSelection(selection: WordSelection): Promise<boolean>
  revealHeaderFooter(target: HeaderFooterTarget): Promise<boolean>
  /** Puts the caret into the next zone, or the one before; answers its id. */
  navigateZone(direction: 1 | -1): Promise<string | undefined>
}

/** Milliseconds that a place lights up. */
const FLASH = 1600

/**
 * Call it within an active Vue scope: the watcher and the timer are ended with that scope.
 */
export function useDocxLocators(
  editor: Pick<
    DocxEditorController,
    | 'snapshot'
    | 'props'
    | 'editorRoot'
    | 'canvasDocumentKey'
    | 'setEditorSelection'
    | 'selectObject'
    | 'selectContentControl'
    | 'revealBlock'
    | 'revealInlineObject'
  >,
): DocxLocators {
  const locatorHighlights = shallowRef<readonly LocatorTarget[]>([])
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastZonePlace: WordPosition | undefined
  const document = () => editor.snapshot.value.document
  function paint(targets: readonly LocatorTarget[], isBrief = false) {
    // A timer left from an earlier flash would otherwise wipe the highlights painted now.
    clearTimeout(timer)
    locatorHighlights.value = targets
    if (isBrief) timer = setTimeout(() => (locatorHighlights.value = []), FLASH)
  }
  onScopeDispose(() => clearTimeout(timer))
  // Targets and the zone place name blocks of the document that was shown before, so they are
  // dropped.
  watch(editor.canvasDocumentKey, () => {
    paint([])
    lastZonePlace = undefined
  })

  /** The one object of that kind; nothing when several could be meant. */
  async function showObject(isMeant: (node: InlineNode) => boolean, paraId: string | undefined): Promise<boolean> {
    const found: { readonly id: string; readonly blockId: string }[] = []
    for (const paragraph of paragraphsOf(document())) {
      // Without a paragraph id the whole document is searched, and the object must then be the
      // only fitting one in it.
      if (paraId && paragraph.sourceParaId?.toLowerCase() !== paraId.toLowerCase()) continue
      const search = (nodes: readonly InlineNode[]): void => {
        for (const node of nodes) {
          if (isMeant(node)) found.push({ id: node.id, blockId: paragraph.id })
          // Goes on below a node that fits, so a fitting object nested in another counts as a
          // second one and makes the answer false.
          search(childrenOf(node) ?? [])
        }
      }
      search(paragraph.children)
    }
    const [one, ...others] = found
    if (!one || others.length > 0) return false
    editor.selectObject(one.id, one.blockId)
    return editor.revealInlineObject(one.id, one.blockId)
  }
  // A drawing can hold several pictures. One that fits is enough, and the drawing as a whole is
  // what gets selected.
  const isPicture = (relationshipId: string) => (node: InlineNode) =>
    node.type === 'inlinePicture'
      ? node.relationshipId === relationshipId
      : node.type === 'inlineDrawing' && node.elements.some((element) => element.relationshipId === relationshipId)

  function scrollToCCById(id: string): boolean {
    if (!document().contentControls.some((control) => control.id === id)) return false
    editor.selectContentControl(id)
    return true
  }

  return {
    locatorHighlights,
    clearLocatorHighlights: () => paint([]),
    flashPlace: (place) => paint([place], true),
    async scrollToLocator(locator, highlights = []) {
      // Comes before the checks: a call without a locator still clears the old highlights, though
      // it answers false.
      paint([])
      const record = typeof locator === 'object' ? locator : {}
      if (!locator || (record.part ?? 'document') !== 'document') return false
      // Only a single object can ask for a flash; what a list paints stays until the next paint.
      const isFlash = !Array.isArray(highlights) && (highlights as { highlight?: boolean }).highlight === true
      // A highlight that names its own locator keeps it. An empty list gives no targets, while `{
      // highlight: true }` alone gives the whole element, which goes out after 1600 ms.
      const wanted = ([highlights].flat() as readonly LocatorHighlight[]).map((one) => ({ locator, ...one }))
      const targets = locatorTargets(document(), wanted)
      const { kind, path, paraId, contentControlId, relationshipId } = record
      if (kind === 'inline') {
        // For inline objects the path is compared with the one kept on the node, not walked.
        const isThere =
          path !== undefined &&
          (await showObject(
            (node) => ['inlinePicture', 'inlineDrawing', 'inlineShape'].includes(node.type) && node.sourcePath === path,
            paraId,
          ))
        if (isThere) paint(targets)
        return isThere
      }
      // An unknown control id falls through to the other keys. A relationship id doesn't: if its
      // picture is missing or not unique, the answer is false even where `path` would lead
      // somewhere.
      if (contentControlId !== undefined && scrollToCCById(contentControlId)) return true
      if (relationshipId !== undefined) {
        const isThere = await showObject(isPicture(relationshipId), paraId)
        if (isThere) paint(targets)
        return isThere
      }
      const place = resolveDocumentLocator(document(), locator)
      if (!place) return false
      paint(targets, isFlash)
      // With nothing to paint, because no highlight was given or none was found, the caret marks
      // the place. In a table it goes into the first paragraph, as the table's id is only the last
      // resort.
      if (targets.length === 0) {
        const start = { blockId: place.paragraphs[0]?.id ?? place.revealBlockId, offset: 0 }
        editor.setEditorSelection({ anchor: start, focus: start })
      }
      return editor.revealBlock(place.revealBlockId)
    },
    scrollToCC(name) {
      const number = /^sdt(\d+)$/.exec(name)?.[1]
      // "sdt1" is the first control. "sdt0" and names of another form give the index -1 or NaN,
      // which finds nothing.
      const control = document().contentControls[Number(number) - 1]
      return control !== undefined && scrollToCCById(control.id)
    },
    scrollToCCById,
    scrollToImageId: (relationshipId, paraId) => showObject(isPicture(relationshipId), paraId),
    async revealSelection(selection) {
      const { anchor, focus, kind, objectIds = [] } = selection
      // A selection kept by a host may outlive its blocks, so both ends are looked up before
      // anything changes.
      if (![anchor, focus].every(({ blockId }) => findBlock(document(), blockId))) return false
      if (kind === 'table') {
        const table = findTable(document(), anchor.blockId)
        const known = new Set(table?.rows.flatMap((row) => [row.id, ...row.cells.map(({ id }) => id)]))
        // Each selected object must be this table or one of its rows or cells; one stale id
        // refuses the whole selection.
        if (!table || objectIds.length === 0 || objectIds.some((id) => id !== table.id && !known.has(id))) return false
      }
      return editor.setEditorSelection(selection) ? editor.revealBlock(anchor.blockId) : false
    },
    async revealHeaderFooter(target) {
      const place = headerFooterPlacement(document(), target)
      const { sections, blocks } = document()
      const index = sections.findIndex(({ id }) => id === place?.sectionId)
      if (!place || index < 0) return false
      const breaks = blocks.flatMap((block, at) => (block.type === 'sectionBreak' ? [at] : []))
      // A section starts behind the break that ends the one before. With breaks at blocks 3 and 8,
      // the third section (index 2) starts at block 9.
      const first = blocks[index === 0 ? 0 : breaks[index - 1]! + 1]
      // The body is revealed and awaited first, since the regions are then looked up among the
      // elements present on the page.
      if (!first || !(await editor.revealBlock(first.id))) return false
      const regions = [
        ...(editor.editorRoot.value?.querySelectorAll(
          `[data-word-header-footer="${place.kind}"][data-word-section-id="${CSS.escape(place.sectionId)}"]`,
        ) ?? []),
      ]
      // If fewer regions are present than the wanted page needs, the last one is taken. With none
      // the index is -1, and the answer is false.
      const region = regions[Math.min(place.sectionPage, regions.length - 1)]
      region?.scrollIntoView({ block: 'center' })
      return region !== undefined
    },
    async navigateZone(direction) {
      const zones = resolvedZones(editor.props.zones?.items ?? [], document())
      const next = nextZone(document(), zones, lastZonePlace, direction)
      if (!next) return undefined
      editor.setEditorSelection({ anchor: next.place, focus: next.place })
      if (!(await editor.revealBlock(next.place.blockId))) return undefined
      // Kept only once the zone was revealed, so after a failure the next call starts from the
      // same place again.
      lastZonePlace = next.place
      return next.id
    },
  }
}
