/*
 * Lets connected applications read and replace zones that the host owns. Nothing is kept here but
 * a version and the last seen text of the items, and each call compares that text with the host's
 * present configuration. A write is a request: it is passed to the host, and counts only if the
 * configuration read after the next tick holds it.
 */
import { nextTick } from 'vue'
import type { ZoneStore } from '@/word/ai'
import { canonicalZoneId, type WordDocument, WordEditorError } from '@/word/model'
import { type HostZone, type HostZoneConfig, resolvedZones } from './zone-config'

const refusal = (code: 'InvalidArgument' | 'RevisionConflict', message: string) => new WordEditorError(code, message)

/**
 * The zones that the host binds to the editor, for connected applications. Its version rises with every change that comes
 * from elsewhere.
 */
export function createHostZoneStore(ports: {
  readonly config: () => HostZoneConfig | undefined
  /** Asks the host to take a new configuration. */
  readonly update: (next: HostZoneConfig) => void
  readonly document: () => Pick<WordDocument, 'zones'>
}): ZoneStore {
  const textOf = (items: readonly HostZone[] = []) => JSON.stringify(items)
  let version = 0
  let seen = textOf(ports.config()?.items)
  // Changes are noticed only when this runs, so several between two calls raise the version once.
  // Only the items are compared; a new theme alone doesn't count.
  const currentVersion = () => {
    const text = textOf(ports.config()?.items)
    if (text !== seen) version++
    seen = text
    return version
  }
  return {
    get storage() {
      return ports.config()?.storage === 'document' ? 'document' : 'host'
    },
    get: () => ({
      version: currentVersion(),
      zones: resolvedZones(ports.config()?.items ?? [], ports.document()).map(({ zoneId: _zoneId, ...zone }) => ({
        ...zone,
        name: zone.name ?? zone.id,
        blockIds: [...(zone.blockIds ?? [])],
      })),
    }),
    async set(next, baseVersion) {
      if (baseVersion !== currentVersion()) throw refusal('RevisionConflict', 'Zone configuration changed.')
      const config = ports.config()
      if (!config) throw refusal('InvalidArgument', 'Host zones prop is required.')
      const isStored = config.storage === 'document'
      const items = next.zones.map((zone): HostZone => ({
        ...zone,
        ...(isStored && { zoneId: canonicalZoneId(zone.id) }),
      }))
      // The version check has just refreshed `seen`, so this is what the host had right before the
      // request.
      const before = seen
      const wanted = textOf(items)
      ports.update({ ...config, items })
      // Props bound by the parent component arrive with its next render, so reading the
      // configuration at once would still give the old items.
      await nextTick()
      const now = textOf(ports.config()?.items)
      if (now === wanted) {
        // Taking over both the version and the text keeps the next `currentVersion` from counting
        // this write as a change from elsewhere.
        version = next.version
        seen = wanted
        return
      }
      // Neither the old nor the wanted items means that something else was set meanwhile.
      // Unchanged items mean that the host didn't take the request.
      if (now !== before) throw refusal('RevisionConflict', 'Host zones changed during update.')
      const message =
        'The host must accept `update:zones`: bind `zones` both ways (v-model:zones), or handle the event and pass the new configuration back.'
      throw refusal('InvalidArgument', message)
    },
  }
}
