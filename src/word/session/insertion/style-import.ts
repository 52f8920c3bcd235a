import { type DocxCommand, type WordDocument, type WordStyle } from '@/word/model'
import type { TransactionOptions, WordTransaction } from '../model'
import { type AuxiliaryOptions, type AuxiliarySource, readAuxiliaryDocument } from './auxiliary-document'

export interface ImportStylesOptions extends AuxiliaryOptions {
  /** What happens to a style whose id this document uses for another one. */
  readonly conflict?: 'rename' | 'overwrite' | 'skip'
  readonly transaction?: TransactionOptions
}

export interface ImportedStyles {
  /** What each imported style is called here. */
  readonly styleIds: Readonly<Record<string, string>>
  /** Null when nothing had to be written. */
  readonly transaction: WordTransaction | null
}

/** Takes over the styles of another document. */
export async function importStyles(
  getDocument: () => WordDocument,
  transact: (commands: readonly DocxCommand[], options?: TransactionOptions) => WordTransaction,
  source: AuxiliarySource,
  options: ImportStylesOptions = {},
): Promise<ImportedStyles> {
  const { conflict = 'rename', transaction } = options
  const { styles } = await readAuxiliaryDocument(source, options)
  const own = new Map(getDocument().styles.map((style) => [style.id, style]))
  const clashes = ({ id, ...style }: WordStyle) => {
    const present = own.get(id)
    return present !== undefined && JSON.stringify(present) !== JSON.stringify({ id, ...style })
  }
  const taken = new Set(own.keys())
  const names = new Map<string, string>()
  for (const style of styles) {
    let id = style.id
    if (conflict === 'rename' && clashes(style)) {
      id = `${style.id}-imported`
      for (let count = 2; taken.has(id); count++) id = `${style.id}-imported-${count}`
    }
    taken.add(id)
    names.set(style.id, id)
  }
  const mapped = (id: string | undefined) => (id === undefined ? undefined : (names.get(id) ?? id))
  const commands = styles
    .filter((style) => conflict !== 'skip' || !clashes(style))
    .map((style): DocxCommand => {
      const id = names.get(style.id)!
      const { basedOn, nextStyleId } = style
      return {
        type: 'style.set',
        style: {
          ...style,
          id,
          name: id === style.id ? style.name : `${style.name} (Imported)`,
          ...(basedOn !== undefined && { basedOn: mapped(basedOn)! }),
          ...(nextStyleId !== undefined && { nextStyleId: mapped(nextStyleId)! }),
        },
      }
    })
  return {
    styleIds: Object.fromEntries(names),
    transaction: commands.length > 0 ? transact(commands, transaction) : null,
  }
}
