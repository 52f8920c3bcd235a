export { CoauthoringSession, type DeckCoauthoringOptions, PptxCollaborationRefusedError } from './coauthoring-session'
export type { DeckTransaction } from './shared-deck'
