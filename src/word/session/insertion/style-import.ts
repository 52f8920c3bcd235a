/*
 * Writes the styles of another document into this one, in one transaction with the lists that they
 * count in. Each imported style first gets its id here, kept or made new by the conflict rule;
 * only then are references between styles and from list levels rewritten, as they may point to a
 * style further down. Lists are added before the styles that name them. The receiving document is
 * read after the file, so clashes are judged by its current state.
 */
import {
  adoptedList,
  type DocxCommand,
  looksAlike,
  type NumberingDefinition,
  planDocumentRestore,
  stableStringify,
  type WordDocument,
  type WordStyle,
} from '@/word/model'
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
  const { styles, numberingDefinitions } = await readAuxiliaryDocument(source, options)
  const document = getDocument()
  const own = new Map(document.styles.map((style) => [style.id, style]))
  const clashes = (style: WordStyle) => {
    const present = own.get(style.id)
    if (!present || JSON.stringify(present) === JSON.stringify(style)) return false
    // With a list on either side, styles clash unless their records are equal as text; the others
    // clash only when they do not look alike.
    return present.listId !== undefined || style.listId !== undefined || !looksAlike(present, style)
  }
  const taken = new Set(own.keys())
  const names = new Map<string, string>()
  for (const style of styles) {
    let id = style.id
    if (conflict === 'rename' && clashes(style)) {
      id = `${style.id}-imported`
      // Heading1 becomes `Heading1-imported`, or `Heading1-imported-2` when that is taken, then
      // `Heading1-imported-3`.
      for (let count = 2; taken.has(id); count++) id = `${style.id}-imported-${count}`
    }
    // Keeps a style that is renamed later in this loop from getting the same id.
    taken.add(id)
    names.set(style.id, id)
  }
  const mapped = (id: string | undefined) => (id === undefined ? undefined : (names.get(id) ?? id))
  // Skipped styles still stand in `names` under their own id, so references to them lead to this
  // document's style.
  const written = styles.filter((style) => conflict !== 'skip' || !clashes(style))
  const lists = listsOf(written, numberingDefinitions, document, (id) => names.get(id) ?? id)
  const commands = written.map((style): DocxCommand => {
    const id = names.get(style.id)!
    const { basedOn, nextStyleId, linkedStyleId, listId } = style
    return {
      type: 'style.set',
      style: {
        ...style,
        id,
        name: id === style.id ? style.name : `${style.name} (Imported)`,
        ...(basedOn !== undefined && { basedOn: mapped(basedOn)! }),
        ...(nextStyleId !== undefined && { nextStyleId: mapped(nextStyleId)! }),
        ...(linkedStyleId !== undefined && { linkedStyleId: mapped(linkedStyleId)! }),
        ...(listId !== undefined && { listId: lists.ids.get(listId) ?? listId }),
      },
    }
  })
  return {
    styleIds: Object.fromEntries(names),
    transaction: commands.length > 0 ? transact([...lists.commands, ...commands], transaction) : null,
  }
}

/** The lists that styles count in, beside those that are here. A style that has the same list here already keeps it. */
function listsOf(
  styles: readonly WordStyle[],
  definitions: readonly NumberingDefinition[],
  document: WordDocument,
  styleName: (id: string) => string,
): { readonly ids: ReadonlyMap<string, string>; readonly commands: readonly DocxCommand[] } {
  const levelsOf = (all: readonly NumberingDefinition[], id: string) =>
    stableStringify(all.find((one) => one.id === id)?.levels)
  const ids = new Map<string, string>()
  const abstractIds = new Map<string, string>()
  let numberingDefinitions = document.numberingDefinitions
  for (const { id, listId } of styles) {
    const definition = definitions.find((one) => one.id === listId)
    // Styles without a list fall out here, and so do further ones of a list that is already
    // mapped: three headings in one list adopt it once.
    if (!definition || ids.has(definition.id)) continue
    const known = document.styles.find((one) => one.id === id)?.listId
    // Levels are compared, not ids, so importing the same file twice with 'overwrite' finds the
    // list of the first time.
    const isHere =
      known !== undefined && levelsOf(document.numberingDefinitions, known) === stableStringify(definition.levels)
    if (isHere) ids.set(definition.id, known)
    else {
      // Levels name styles by id and have to follow a rename: one for Heading1 then points at
      // `Heading1-imported`.
      const levels = definition.levels.map((level) =>
        level.style === undefined ? level : { ...level, style: styleName(level.style) },
      )
      const added = adoptedList(numberingDefinitions, { ...definition, levels }, abstractIds)
      // A new array leaves that of `document` untouched, and lets the identity test below tell
      // whether a list was added.
      numberingDefinitions = [...numberingDefinitions, added]
      ids.set(definition.id, added.id)
    }
  }
  if (numberingDefinitions === document.numberingDefinitions) return { ids, commands: [] }
  const plan = planDocumentRestore({ ...document, numberingDefinitions }, document, new Set())
  return { ids, commands: [{ type: 'document.restore', plan }] }
}
