/*
 * Keeps a list in the document that says which paragraph style plays which role, and changes it
 * through one property command. Binding starts from the stored list, checks each new pair against
 * the document's styles and writes the whole list back.
 */
import { createParagraph, headingLevelOf, styleKind, type WordDocument } from '@/word/model'
import { invalid, refusal } from '../errors'
import type { SemanticPlanner } from '../semantic-plan'
import { readDocumentRecord, writeDocumentRecord } from './document-record'

/** Which style plays a part in the document, such as "heading1" or "body". */
export interface StyleRole {
  readonly role: string
  readonly styleId: string
}

const PROPERTY = 'quarnel.styleRoles'

export function styleRoles(document: WordDocument): readonly StyleRole[] {
  // A missing property, unreadable JSON and a value that isn't a list all count as no roles.
  const stored = readDocumentRecord(document, PROPERTY)
  return Array.isArray(stored) ? (stored as readonly StyleRole[]) : []
}

/** Refuses a style that can't play the role. */
export function assertStyleRole(document: WordDocument, styleId: string, role?: string): void {
  const style = document.styles.find(({ id }) => id === styleId)
  if (!style || styleKind(style) !== 'paragraph') {
    throw refusal('StyleRoleUnresolved', `Paragraph style does not exist: ${styleId}`)
  }
  if (!role?.startsWith('heading')) return
  // A throwaway paragraph with the style shows which level it gives: "heading2" passes only if
  // that level is 2.
  const level = headingLevelOf(document, { ...createParagraph('role', 'Heading'), styleId })
  if (role === `heading${level}`) return
  throw refusal('StyleRoleUnresolved', `${role} must map to its declared outline level.`)
}

export const planStyleRolesBind: SemanticPlanner = (document, input) => {
  const { bindings } = input as unknown as { readonly bindings: readonly StyleRole[] }
  let roles = styleRoles(document)
  const given = new Set<string>()
  for (const { role, styleId } of bindings) {
    if (given.has(role)) throw invalid('Duplicate role binding.')
    given.add(role)
    assertStyleRole(document, styleId, role)
    const binding = { role, styleId }
    const isKnown = roles.some((one) => one.role === role)
    // A known role keeps its place and a new one goes last: heading1→A, body→B with body→C,
    // quote→D becomes heading1→A, body→C, quote→D.
    roles = isKnown ? roles.map((one) => (one.role === role ? binding : one)) : [...roles, binding]
  }
  return { commands: [writeDocumentRecord(PROPERTY, roles)], result: {} }
}
