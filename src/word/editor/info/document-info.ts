import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef, ref, type Ref } from 'vue'
import {
  documentPropertyName,
  type DocumentPropertyMetadata,
  type DocumentProtection,
  type DocxCommand,
  propertyDate,
  type WordDocument,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { createPasswordVerifier, verifyProtectionPassword } from '../review/protection-password'

export type InfoTab = 'properties' | 'protection'

export interface DocumentProperty extends Pick<DocumentPropertyMetadata, 'category' | 'valueType'> {
  /** No other property of the document has it, though people may add one with the name of a built-in one. */
  readonly key: string
  /** As the file and its fields know it. */
  readonly name: string
  /** As people read it. */
  readonly label: string
  readonly value: string
}

export interface DocxDocumentInfo {
  /** The tab that the dialog shows; nothing while it is closed. */
  readonly documentInfoTab: Ref<InfoTab | undefined>
  /** In the order of their labels. */
  readonly documentProperties: ComputedRef<readonly DocumentProperty[]>
}

/** Data of programs that stands among the properties. */
const isOfPrograms = (name: string) => /^(?:quarnel\.|_dlc_|ContentTypeId$|MSIP_)/.test(name)

export function useDocxDocumentInfo(editor: Pick<DocxEditorController, 'snapshot' | 'i18n'>): DocxDocumentInfo {
  const labelOf = (name: string) => {
    const { value: i18n } = editor.i18n
    return i18n.has(`docx.info.name.${name}`) ? i18n.textFor(`docx.info.name.${name}`) : name
  }
  return {
    documentInfoTab: ref(),
    documentProperties: computed(() => {
      const { documentProperties = {}, documentPropertyMetadata = {} } = editor.snapshot.value.document
      const { locale } = editor.i18n.value
      return Object.entries(documentProperties)
        .filter(([name]) => !isOfPrograms(name))
        .map(([key, value]): DocumentProperty => {
          const { category = 'custom', valueType = 'string' } = documentPropertyMetadata[key] ?? {}
          const name = documentPropertyName(key)
          return {
            key,
            name,
            label: category === 'custom' ? name : labelOf(name),
            value: String(value),
            category,
            valueType,
          }
        })
        .sort((a, b) => a.label.localeCompare(b.label, locale))
    }),
  }
}

/** Built-in properties that people fill in; the others are counted or noted by programs. */
export const WRITTEN_PROPERTIES: Readonly<Record<'core' | 'extended', readonly TextIn<'docx.info.name'>[]>> = {
  core: ['Title', 'Subject', 'Author', 'Keywords', 'Comments', 'Category', 'Status', 'Language', 'Version'],
  extended: ['Company', 'Manager', 'HyperlinkBase'],
}

/** Whether a file can hold a text as a value of its kind. */
export function isPropertyValue(value: string, type: DocumentPropertyMetadata['valueType']): boolean {
  switch (type) {
    case 'number':
      return value.trim() !== '' && Number.isFinite(Number(value))
    case 'boolean':
      return value === 'true' || value === 'false'
    case 'date':
      return !Number.isNaN(Date.parse(value))
    case 'string':
      return true
  }
}

/** Sets a property. One that had another name or category before goes. */
export function propertyCommands(
  { name, value: typed, category, valueType }: Omit<DocumentProperty, 'key' | 'label'>,
  before: DocumentProperty | undefined,
): DocxCommand[] {
  const value = valueType === 'date' ? propertyDate(typed) : typed
  const isMoved = before !== undefined && (before.name !== name || before.category !== category)
  return [
    ...(isMoved ? [{ type: 'document.property.delete', name: before.name, category: before.category } as const] : []),
    { type: 'document.property.set', name, value, category, valueType },
  ]
}

export interface ProtectionDraft extends Pick<DocumentProtection, 'mode' | 'formatting'> {
  /** A restriction can be kept for later without being in force. */
  readonly isEnforced: boolean
  readonly newPassword: string
  readonly currentPassword: string
}

export const isProtected = ({ documentProtection: protection }: Pick<WordDocument, 'documentProtection'>): boolean =>
  protection?.enforcement === true && protection.mode !== 'none'

/**
 * The protection that a person asks for. Nothing when the password of the one that holds is wrong. An unchanged restriction
 * keeps its password; another one has the new password, or none.
 */
export async function protectionFrom(
  { mode, formatting, isEnforced, newPassword, currentPassword }: ProtectionDraft,
  document: Pick<WordDocument, 'documentProtection'>,
): Promise<DocumentProtection | undefined> {
  const { documentProtection: current } = document
  const enforcement = isEnforced && mode !== 'none'
  const isSame =
    newPassword === '' && mode === (current?.mode ?? 'none') && enforcement === (current?.enforcement ?? false)
  const isLocked = isProtected(document) && current?.hash !== undefined
  const isAsked = isLocked && (!isSame || currentPassword !== '')
  if (isAsked && !(await verifyProtectionPassword(current!, currentPassword))) return undefined
  const restriction = { mode, enforcement, ...(formatting !== undefined && { formatting }) }
  if (mode === 'none') return restriction
  if (newPassword) return { ...restriction, ...(await createPasswordVerifier(newPassword)) }
  return isSame ? { ...current, ...restriction } : restriction
}
