import type { AiCommandInput, AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { ContentControlPolicy } from '../identities/identity-policy'
import type { ZoneReferences, ZoneStore } from '../zones/zone-service'
import type { RevealAnswer, RevealRequest } from '../read-commands'
import type { ResolveResource } from './resolved-resource'

/** What hosts lend to the commands, beside what they lend to those of every editor. All of it is optional. */
export interface WordAiHostOptions extends AiResourceOptions, ContentControlPolicy {
  /** `read`: applications change nothing, whatever people may do. */
  readonly access?: 'read' | 'readWrite'
  /** Reads files by paths that only the host understands. */
  readonly resolveResource?: ResolveResource
  /** Shows a place, instead of the editor. */
  readonly reveal?: (request: RevealRequest) => Promise<RevealAnswer>
  /** Keeps what one document gives and another takes. */
  readonly contentTransfer?: AiContentTransferStore
  /** Asked for each change before any is made. */
  readonly permission?: (command: AiCommandInput, context: unknown) => boolean | Promise<boolean>
  /** Parts of the document with what connected applications may do there. */
  readonly zones?: ZoneStore
  readonly zoneReferences?: ZoneReferences
  /** False: ids go in and out as the document has them, not as short handles. */
  readonly idAliases?: boolean
  /** UTF-16 units that one call may bring. */
  readonly maxInsertedTextLength?: number
  /** What one file may take that comes from the host or goes to it. */
  readonly resourceMemoryBudgetBytes?: number
}
