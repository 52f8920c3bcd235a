/*
 * Connects the zones in the editor's props with the review policy that its controller enforces,
 * and lets panels turn headings, tables and pictures into zones. Props flow down: they become a
 * policy, which is set on the controller from mounting on. Changes flow up only as `update:zones`
 * events, both when typing shifts a text range and when a panel adds or removes a zone. No zones
 * are kept here, so nothing changes until the host passes the new configuration back.
 */
import { computed, type ComputedRef, onMounted, watch } from 'vue'
import { findTable, paragraphsOf } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import type { DocxEditorEmit } from '../editor-props'
import { documentPictures } from '../panels/document-figures'
import { documentTables } from '../panels/document-objects'
import { type HostZone, policyOfZones, sectionBlockIds } from './zone-config'

export type ZonePanel = 'outline' | 'table' | 'image'

/** Parts of the document that a host gives rights for. */
export interface DocxZones {
  /** Headings, tables and pictures can be made zones. */
  readonly panelZoneMode: ComputedRef<boolean>
  panelZoneAdded(panel: ZonePanel, id: string): boolean
  /** Makes a zone of it, or takes that zone away again. */
  addPanelZone(panel: ZonePanel, id: string): void
}

export function useDocxZones(editor: DocxEditorController, { emit }: { readonly emit: DocxEditorEmit }): DocxZones {
  const config = () => editor.props.zones
  const policy = computed(() => {
    const { zones, reviewPolicy, zoneMode } = editor.props
    // Zones take precedence: once they are given, `reviewPolicy` and `zoneMode` have no say, even
    // if the zones are switched off.
    if (zones) return policyOfZones(zones)
    return zoneMode === false ? undefined : (reviewPolicy ?? undefined)
  })

  /** Ranges within a paragraph move with what is typed before them. */
  function followRanges() {
    const zones = config()
    if (!zones || zones.enabled === false) return
    const ranges = editor.controller.getReviewPolicy()?.ranges ?? []
    let hasMoved = false
    const items = zones.items.map((item): HostZone => {
      // The policy carries each zone's id on its range, which is how the controller's current
      // offsets find their way back to the item.
      const now = item.textRange && ranges.find(({ id }) => id === item.id)?.textRange
      if (!now || (now.start === item.textRange!.start && now.end === item.textRange!.end)) return item
      hasMoved = true
      return { ...item, textRange: { ...now } }
    })
    // Emitting only after a real move spares the host an update for each revision that leaves the
    // ranges where they were.
    if (hasMoved) emit('update:zones', { ...zones, items })
  }

  onMounted(() => {
    watch(
      policy,
      (next) => {
        // A policy that the controller refuses with an error is reported through the editor
        // instead of being thrown out of the watcher.
        try {
          editor.controller.setReviewPolicy(next)
        } catch (error) {
          editor.reportFailure(error)
        }
      },
      { immediate: true, flush: 'sync' },
    )
    watch(() => editor.snapshot.value.revision, followRanges)
  })

  // Derived from panel and object alone, so the same entry gives the same id each time. That is
  // how a second click finds the zone to remove.
  const zoneId = (panel: ZonePanel, id: string) => `panel-zone:${panel}:${id}`
  function candidate(panel: ZonePanel, id: string): Pick<HostZone, 'name' | 'blockIds'> | undefined {
    const { value: document } = editor.analyzedDocument
    if (panel === 'outline') {
      const heading = editor.outline.value.find((one) => one.id === id)
      const name = [heading?.marker, heading?.text].filter(Boolean).join(' ')
      return heading && { name, blockIds: sectionBlockIds(document, editor.outline.value, id) }
    }
    const object = (panel === 'table' ? documentTables : documentPictures)(document).find((one) => one.id === id)
    if (!object) return undefined
    const table = panel === 'table' ? findTable(document, id) : undefined
    // A table is covered through all paragraphs in its cells; a picture, through the block that
    // holds it.
    const blockIds = table ? paragraphsOf({ blocks: [table] }).map((paragraph) => paragraph.id) : [object.blockId]
    return { name: object.caption ?? object.altText ?? object.name ?? object.detail, blockIds }
  }

  const panelZoneMode = computed(
    () => config()?.enabled !== false && (config() !== undefined || editor.props.zoneMode === true),
  )
  const panelZoneAdded = (panel: ZonePanel, id: string) =>
    config()?.items.some((item) => item.id === zoneId(panel, id)) === true
  return {
    panelZoneMode,
    panelZoneAdded,
    // Works as a switch. If the host has no zones yet but `zoneMode` is on, it starts from an
    // empty list.
    addPanelZone(panel, id) {
      if (!panelZoneMode.value) return
      const zones = config() ?? { items: [] }
      if (panelZoneAdded(panel, id)) {
        const items = zones.items.filter((item) => item.id !== zoneId(panel, id))
        emit('update:zones', { ...zones, enabled: true, items })
        return
      }
      const added = candidate(panel, id)
      // Unknown ids and objects without paragraphs add nothing, so no zone is made that covers no
      // text.
      if (!added?.blockIds?.length) return
      const zone: HostZone = { ...added, id: zoneId(panel, id), access: 'edit' }
      emit('update:zones', { ...zones, enabled: true, items: [...zones.items, zone] })
    },
  }
}
