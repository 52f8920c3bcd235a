/*
 * Carries out the zone commands against the open document and the host's zone store. Reads go
 * through get, which merges in the document's bookmarks when zones are stored there, and preview,
 * set and export take the current version from it. Setting zones resolves targets, checks the
 * version, changes the bookmarks and then saves the configuration, with an undo if saving fails.
 * The methods for an earlier version load it first and then compare it with the present document.
 */
import type { AiCommandInput } from '@/core/ai'
import { assertMemoryBudget, headerFooterZoneId, type WordDocument } from '@/word/model'
import { DOCX_MIME_TYPE, type TransactionOptions } from '../../session'
import { invalid, refusal } from '../errors'
import { type CapturePorts, storeCaptured } from '../host/content-capture'
import { currentZones, type ZoneConfiguration, zoneCommands } from './document-zones'
import { alignedZones, matchReferenceZone, type ReferenceZone } from './zone-match'
import { deriveZoneId, type RequestedZone, resolveZoneTargets, type ZoneEntry } from './zone-targets'

/** Where the host keeps zones: in storage of its own, or in the document as hidden bookmarks beside names and rights. */
export interface ZoneStore {
  readonly storage: 'document' | 'host'
  readonly get: () => ZoneConfiguration
  /** Refuses when the configuration has moved on from the version that is named. */
  readonly set: (next: ZoneConfiguration, baseVersion: number) => unknown
}

/** The version of the document before this one, with its zones. */
export interface ZoneReferences {
  readonly load: () => Promise<{ readonly document: WordDocument; readonly zones: readonly ReferenceZone[] }>
}

export interface ZonePorts extends CapturePorts {
  readonly zones: () => ZoneStore | undefined
  readonly zoneReferences?: ZoneReferences
  /** Whether the host grants writing, apart from what the document allows. */
  readonly mayWrite: () => boolean
}

interface ZoneCommand extends AiCommandInput {
  readonly zones: readonly RequestedZone[]
  readonly allowOverlap?: boolean
  readonly baseZoneVersion?: number
}

interface ExportCommand extends AiCommandInput {
  readonly zoneId: string
  readonly format: 'text' | 'markdown' | 'html' | 'docx'
  readonly expectedRevision: number
  readonly baseZoneVersion: number
  readonly options?: { readonly includeHeaderFooter?: boolean }
}

/** Parts of the document with what connected applications may do there. */
export class ZoneCommandService {
  constructor(private readonly ports: ZonePorts) {}

  /**
   * Asks the ports on each use, so a store that the host adds or withdraws later is noticed.
   * Methods that read it more than once keep it in a local constant.
   */
  private get store(): ZoneStore {
    const store = this.ports.zones()
    if (store) return store
    throw refusal('NotSupported', 'The Host has not enabled AI zones.')
  }

  get(): ZoneConfiguration {
    const { store } = this
    const configuration = store.get()
    // The host's configuration is cloned, so a caller who alters the answer doesn't alter the
    // host's object.
    return store.storage === 'document'
      ? currentZones(this.ports.controller.getDocument(), configuration)
      : structuredClone(configuration)
  }

  /** Zones as they would be. */
  preview(input: AiCommandInput): ZoneConfiguration & { readonly revision: number } {
    const { zones, allowOverlap } = input as ZoneCommand
    const document = this.ports.controller.getDocument()
    // Checks the targets just as set does, but keeps the requested ids and writes nothing.
    // Bookmark limits, such as a table without a paragraph beside it, come up only in set.
    const entries = resolveZoneTargets(document, zones, allowOverlap === undefined ? {} : { allowOverlap })
    return { version: this.get().version, zones: entries, revision: document.revision }
  }

  /** Takes new zones in place of all others. The document and its host agree afterwards, or nothing has changed. */
  async set(input: AiCommandInput, transaction: TransactionOptions) {
    const { controller } = this.ports
    const { zones: requested, allowOverlap, baseZoneVersion } = input as ZoneCommand
    const { store } = this
    const isStored = store.storage === 'document'
    if (isStored && allowOverlap) {
      const message = "The document's zones cannot overlap; allowOverlap is for zones.preview only."
      throw refusal('NotSupported', message)
    }
    const document = controller.getDocument()
    const options = allowOverlap === undefined ? {} : { allowOverlap }
    // Derived ids are needed before zoneCommands, which compares them with the ids of the
    // document's zones.
    const entries = resolveZoneTargets(document, requested, options).map((entry): ZoneEntry =>
      isStored ? { ...entry, id: deriveZoneId(entry.id) } : entry,
    )
    // Duplicates among the requested ids were refused while resolving. This catches different ids
    // that become equal once derived.
    if (new Set(entries.map(({ id }) => id)).size < entries.length) {
      throw invalid('Two zones map to the same zone id.')
    }
    // From reading the document to the transaction below nothing is awaited, so no other edit can
    // slip in between the checks and the change.
    const { version } = this.get()
    if (baseZoneVersion !== version) {
      throw refusal('RevisionConflict', 'Document or zone configuration has changed; read and preview again.', {
        version,
      })
    }
    const commands = isStored ? zoneCommands(document, entries) : []
    // No commands arise with host storage, or when only names or access differ. Then the document
    // gets no transaction, and done stays undefined.
    const done = commands.length > 0 ? controller.transact(commands, { ...transaction, placesZones: true }) : undefined
    const zoneConfiguration = { version: version + 1, zones: entries }
    try {
      // The version rises by one, for instance from 7 to 8, and 7 goes along as the base so that
      // the store can refuse if it has moved on meanwhile.
      await store.set(zoneConfiguration, version)
    } catch (error) {
      // Other edits may have happened during the wait. The undo runs only if the revision is still
      // the one this transaction made; otherwise it would take back someone else's change.
      if (done && controller.getRevision() === done.revision) controller.undo()
      throw error
    }
    return { done, zoneConfiguration }
  }

  async export(input: AiCommandInput) {
    const { zoneId, format, expectedRevision, baseZoneVersion, options = {} } = input as ExportCommand
    const { version, zones } = this.get()
    if (baseZoneVersion !== version) {
      throw refusal('RevisionConflict', 'Zone configuration changed before export.', { version })
    }
    // Stands in for the headers and footers, which have no body paragraphs to list. A configured
    // zone with the same id goes first.
    const running = { id: headerFooterZoneId, name: 'Headers & footers', blockIds: [] }
    const zone = zones.find(({ id }) => id === zoneId) ?? (zoneId === headerFooterZoneId ? running : undefined)
    if (!zone) throw refusal('NotFound', 'Zone not found.', { path: 'zoneId' })
    // Tested before the export, so a DOCX that couldn't be handed over isn't produced at all.
    if (format === 'docx' && !this.ports.contentTransfer) {
      throw refusal('NotSupported', 'Host contentTransfer storage is required for DOCX zone export.')
    }
    // The expected revision is spread last, so the options can't replace it.
    const blob = await this.ports.controller.exportZoneComponent(zone, format, { ...options, expectedRevision })
    // The size is known only once the blob exists, but the check still precedes reading its text
    // or storing it.
    assertMemoryBudget(blob.size, this.ports.budget, 'Zone export')
    const answer = { zoneId, format, revision: expectedRevision }
    if (format !== 'docx') return { ...answer, text: await blob.text() }
    // A DOCX isn't returned inline: it is stored through the host, and the answer carries a handle
    // in place of text.
    const payload = { plainText: '', binary: [{ mime: DOCX_MIME_TYPE, blob }] }
    const { handle } = await storeCaptured(this.ports, payload, expectedRevision, zone.name, 'Zone export')
    return { ...answer, handle }
  }

  private async references() {
    const { zoneReferences } = this.ports
    if (!zoneReferences) throw refusal('NotSupported', 'The Host has no previous version with zones.')
    return zoneReferences.load()
  }

  async readReferences() {
    const { document, zones } = await this.references()
    // Read after the wait, so the suggestions and the revision returned with them belong to the
    // same state of the document.
    const current = this.ports.controller.getDocument()
    return { zones: alignedZones(document, zones, current), revision: current.revision }
  }

  async match(zoneId: string, limit?: number) {
    const { document, zones } = await this.references()
    const zone = zones.find(({ id }) => id === zoneId)
    if (!zone) throw refusal('NotFound', 'Reference zone not found.', { path: 'zoneId' })
    const current = this.ports.controller.getDocument()
    // The revision lets the caller notice that the document has changed since these places were
    // found.
    return { zoneId, candidates: matchReferenceZone(document, zone, current, limit), revision: current.revision }
  }
}
