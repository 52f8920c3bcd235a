import type { PptxDocument } from '../model'
import type { EditorSessionSnapshot } from './saved-session'
import { checkPresence } from './sync'

type Unknown = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Unknown =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isName = (value: unknown) => typeof value === 'string' && value !== ''
function check(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message)
}

/** Throws what is wrong with a deck that came from outside. */
export function validatePptxDocument(deck: unknown, label: string): asserts deck is PptxDocument {
  check(isRecord(deck), `${label} must be an object`)
  const { id, version, slideSize, slides } = deck
  check(isName(id), `${label} id must be a string`)
  check(version === 1, `${label} version must be 1`)
  check(isRecord(slideSize), `${label} slideSize must be an object`)
  const isSized = typeof slideSize.width === 'number' && typeof slideSize.height === 'number'
  check(isSized, `${label} slideSize width and height must be numbers`)
  check(Array.isArray(slides), `${label} slides must be an array`)
}

function validateGesture(gesture: unknown, label: string): void {
  check(isRecord(gesture), `${label} must be an object`)
  const { version, action, intents } = gesture
  check(version === 1, `${label} version must be 1`)
  check(isRecord(action), `${label} action must be an object`)
  check(isName(action.type), `${label} action.type must be a string`)
  check(Array.isArray(intents) && intents.length > 0, `${label} intents must be a non-empty array`)
  for (const [index, intent] of (intents as readonly unknown[]).entries()) {
    check(isRecord(intent), `${label} intent at index ${index} must be an object`)
    const isSound =
      intent.version === 1 &&
      intent.actionType === action.type &&
      isName(intent.capabilityId) &&
      isName(intent.propertyPath)
    check(isSound, `${label} intent at index ${index} is invalid`)
  }
}

/** Throws the first thing that is wrong with a saved session. */
export function validateEditorSessionSnapshot(snapshot: unknown): asserts snapshot is EditorSessionSnapshot {
  const label = 'Editor session snapshot'
  check(isRecord(snapshot), `${label} must be an object`)
  const { baseDocument, document, log, semanticLog, persistenceDomain, presence } = snapshot
  validatePptxDocument(baseDocument, `${label} baseDocument`)
  validatePptxDocument(document, `${label} document`)
  check(isRecord(log), `${label} log must be an object`)
  check(isName(log.baseDocumentId), `${label} log baseDocumentId must be a string`)
  check(log.baseDocumentId === baseDocument.id, `${label} log baseDocumentId must match baseDocument id`)
  check(Array.isArray(log.transactions), `${label} log transactions must be an array`)
  if (semanticLog !== undefined) {
    check(isRecord(semanticLog), `${label} semanticLog must be an object`)
    const { format, version, baseDocumentId, gestures } = semanticLog
    check(format === 'semantic-intent-log', `${label} semanticLog format is unsupported`)
    check(version === 1, `${label} semanticLog version is unsupported`)
    check(baseDocumentId === baseDocument.id, `${label} semanticLog baseDocumentId must match baseDocument id`)
    check(Array.isArray(gestures), `${label} semanticLog gestures must be an array`)
    for (const [index, gesture] of (gestures as readonly unknown[]).entries()) {
      validateGesture(gesture, `${label} semanticLog semantic gesture at index ${index}`)
    }
  }
  const isKnown =
    persistenceDomain === undefined || /^(?:generated-document|imported-source)$/.test(`${persistenceDomain}`)
  check(isKnown, `${label} persistenceDomain is unsupported`)
  if (presence === undefined) return
  check(Array.isArray(presence), `${label} presence must be an array`)
  for (const [index, record] of (presence as readonly unknown[]).entries()) {
    try {
      checkPresence(record)
    } catch (error) {
      throw new Error(`${label} presence at index ${index} is invalid: ${(error as Error).message}`, { cause: error })
    }
  }
}
