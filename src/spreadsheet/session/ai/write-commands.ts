/*
 * Offers the editor's write actions to AI callers and turns the commands they send back into
 * SpreadsheetActions. The schemas from spreadsheetWriteCommands show paths where actions hold
 * image data, and prepareAiWriteAction closes that gap by checking a command and then resolving
 * its paths. What can't be applied sensibly is thrown as a SpreadsheetAiError that names the
 * command and mostly the field; what can be applied but may surprise becomes a sentence from one
 * of the notes functions. Those that read results need the sheet after the change, while
 * notesOnMerges has to be called before it and its answer after it.
 */
import type { AiCommand, AiCommandInput, AiSchema, AiSchemaRecord } from '@/core/ai'
import { picturePixels } from '@/graphics/pictures/view'
import { parseDataUrl, toDataUrl } from '@/ooxml'
import { visibleSchema } from '@/schema'
import { completeFormatCode } from '@/text/numbers'
import { SpreadsheetAiError } from '../errors'
import {
  type CellRange,
  cellsIn,
  formatCellAddress,
  formatRangeAddress,
  parseRangeAddress,
  recognizeDateTimeInput,
  recognizeNumberInput,
  type SheetCells,
  type SpreadsheetAction,
  spreadsheetActionSchemas,
  spreadsheetWriteDescriptors,
  type TableRecord,
} from '../model'

/**
 * Whom prepareAiWriteAction enters as the author of a new comment; callers don't see that field in
 * the schema.
 */
export interface AiActor {
  readonly id: string
  readonly name?: string
}

/** More cells than a range has would be written over those beside it. One cell stands for where they begin. */
function assertCellsFit({ range, cells }: AiCommandInput, commandIndex: number): void {
  // Only a range with two corners has a size to compare. A single cell such as B2, or whole
  // columns such as A:C, passes unchecked.
  if (!/^\$?[A-Z]{1,3}\$?\d+:\$?[A-Z]{1,3}\$?\d+$/i.test(String(range))) return
  const { start, end } = parseRangeAddress(String(range).replaceAll('$', ''))
  const rows = cells as readonly (readonly unknown[])[]
  // B2:C4 has room for 3 rows and 2 columns. The longest row counts as the width, and the 0 keeps
  // a matrix without rows from giving -Infinity.
  const sizes = [
    ['rows', rows.length, end.row - start.row + 1],
    ['columns', Math.max(0, ...rows.map((row) => row.length)), end.column - start.column + 1],
  ] as const
  // A1:A1 is treated like A1 alone: it says where the cells begin, not how many there may be.
  if (sizes.every(([, , room]) => room === 1)) return
  for (const [name, given, room] of sizes) {
    // Fewer cells than the range has are accepted; only a surplus is refused.
    if (given <= room) continue
    throw new SpreadsheetAiError(
      'InvalidArgument',
      `cells holds ${given} ${name}, and ${String(range)} has ${room}. Name the range that they fill, or its first cell alone.`,
      { commandIndex, path: `commands[${commandIndex}].cells` },
    )
  }
}

/** A filled range goes on from its source. Between cells that lie apart, everything would be written over. */
function assertGoesOn({ sourceRange, targetRange }: AiCommandInput, commandIndex: number): void {
  const [source, target] = [sourceRange, targetRange].map((range) =>
    parseRangeAddress(String(range).replaceAll('$', '')),
  ) as [CellRange, CellRange]
  // Across the direction of filling both ranges must agree exactly; along it they must touch or
  // overlap, on either side. From A1:B2, A3:B10 is fine because row 3 follows row 2, but A4:B10
  // leaves a gap and C3:D10 has other columns.
  const goesOn = (along: 'row' | 'column', across: 'row' | 'column') =>
    target.start[across] === source.start[across] &&
    target.end[across] === source.end[across] &&
    target.start[along] <= source.end[along] + 1 &&
    target.end[along] >= source.start[along] - 1
  if (goesOn('row', 'column') || goesOn('column', 'row')) return
  // The range that the message suggests keeps the source's columns and reaches at least one row
  // beyond it. For a source of A1:B2 and a target of D5:E9 it is A1:B9.
  const down = { start: source.start, end: { ...source.end, row: Math.max(source.end.row + 1, target.end.row) } }
  throw new SpreadsheetAiError(
    'InvalidArgument',
    `${String(sourceRange)} can’t go on over ${String(targetRange)}: a filled range has the columns of its source, or its rows, and begins at it, as ${formatRangeAddress(down)} does. range.copy writes cells at another place.`,
    { commandIndex, path: `commands[${commandIndex}].targetRange` },
  )
}

/** Gives the value that stands behind an opaque path of the host. */
export type ResourceResolver = (
  path: string,
  request: { readonly kind: 'image' | 'externalLink' | 'hyperlink'; readonly action: AiCommandInput },
) => string | Promise<string>

const hostPath = (description: string): AiSchema => ({ type: 'string', minLength: 1, description })

/** Where AI callers see an action otherwise than the editor does. */
const adaptations: Readonly<Record<string, (schema: AiSchemaRecord) => AiSchemaRecord>> = {
  'comment.add': (schema) => withoutFields(schema, 'author'),
  'drawing.image.add': (schema) =>
    withField(
      withoutFields(schema, 'data'),
      'path',
      hostPath('Opaque Host-controlled file or resource path; never image bytes.'),
      true,
    ),
  'drawing.update'(schema) {
    // The image data sits one level down, so the patch is rebuilt first and then put back in its
    // place. Here the path stays optional, unlike in drawing.image.add, because an update may
    // leave the picture as it is.
    const patch = schema.properties!.patch as AiSchemaRecord
    const path = hostPath('Opaque Host-controlled replacement image path; never image bytes.')
    return withField(schema, 'patch', withField(withoutFields(patch, 'data'), 'path', path))
  },
}

/**
 * These replace the editor's own descriptions, which spreadsheetWriteCommands keeps for every
 * other type.
 */
const descriptions: Readonly<Record<string, string>> = {
  'drawing.image.add': 'Add an image resolved from an opaque Host-controlled path. Inline image data is not accepted.',
  'drawing.update':
    'Edit a drawing; replace image content only through patch.path, which the Host resolves outside the AI payload.',
}

/**
 * Serves twice: as the definition that manifests carry, and as the pattern by which
 * withDefinitions recognizes a repeated style. It must come from visibleSchema like the schemas
 * compared with it, or the two might differ in text and no longer match.
 */
const looks = visibleSchema(spreadsheetActionSchemas.get('range.format')!).properties!['style'] as AiSchemaRecord

/** What many commands take; manifests say it once. */
export const spreadsheetAiDefinitions = { cellStyle: looks }

/**
 * JSON.stringify drops a property that is undefined, so two schemas that differ only in their
 * outermost description give the same text. Descriptions further in and the order of keys still
 * count.
 */
const withoutText = (schema: AiSchemaRecord) => JSON.stringify({ ...schema, description: undefined })

/** Refers to the definitions wherever a schema repeats them. */
function withDefinitions<Value>(schema: Value): Value {
  // Goes through the schema from the outside in and builds new arrays and objects, so the editor's
  // schemas stay unchanged.
  if (Array.isArray(schema)) return schema.map(withDefinitions) as Value
  if (typeof schema !== 'object' || schema === null) return schema
  const { properties, description } = schema as AiSchemaRecord
  // The look for numberFormat spares most objects the comparison as text. A style with one field
  // more or less doesn't match and stays written out.
  if (properties && 'numberFormat' in properties && withoutText(schema as AiSchemaRecord) === withoutText(looks)) {
    // The comparison left the description out, so it is kept beside the reference; otherwise what
    // the style means at this place would be lost. The reference resolves only where
    // spreadsheetAiDefinitions stands under $defs.
    return { $ref: '#/$defs/cellStyle', ...(description && { description }) } as Value
  }
  return Object.fromEntries(Object.entries(schema).map(([name, value]) => [name, withDefinitions(value)])) as Value
}

/** Every action that callers may send, with its input as they see it. */
export function spreadsheetWriteCommands<Context>(): AiCommand<Context>[] {
  return spreadsheetWriteDescriptors.map(({ type, group, title, description }) => {
    // Each descriptor needs a schema of the same type here. Adaptations work on the full schema,
    // and references are put in afterwards.
    const schema = visibleSchema(spreadsheetActionSchemas.get(type)!)
    return {
      type,
      group,
      title,
      description: descriptions[type] ?? description,
      effect: 'write',
      schema: withDefinitions(adaptations[type]?.(schema) ?? schema),
      batchable: true,
      requiresRevision: true,
    }
  })
}

/**
 * Names are taken out of required as well, or the schema would demand a field that it no longer
 * describes. Only the outermost properties are touched.
 */
function withoutFields(schema: AiSchemaRecord, ...names: readonly string[]): AiSchemaRecord {
  const properties = Object.entries(schema.properties ?? {}).filter(([name]) => !names.includes(name))
  const required = schema.required?.filter((name) => !names.includes(name))
  return { ...schema, properties: Object.fromEntries(properties), ...(required && { required }) }
}

/**
 * A field of the same name is replaced. That is how drawing.update swaps its patch: without
 * isRequired, the list of required fields stays as it was.
 */
function withField(schema: AiSchemaRecord, name: string, field: AiSchema, isRequired = false): AiSchemaRecord {
  return {
    ...schema,
    properties: { ...schema.properties, [name]: field },
    ...(isRequired && { required: [...(schema.required ?? []), name] }),
  }
}

/** Calls back for each text that a command writes into a cell as its value. */
function eachText(
  { type, cell, cells }: AiCommandInput,
  commandIndex: number,
  use: (value: string, path: string) => void,
) {
  const check = (one: unknown, path: string) => {
    // An empty place in the matrix may be null and then counts as a cell without a value.
    const { value, style } = (one ?? {}) as { readonly value?: unknown; readonly style?: { numberFormat?: unknown } }
    // The format "@" says that text is meant, so neither the note on numbers nor the refusal of
    // formulas applies to such a cell.
    if (typeof value === 'string' && style?.numberFormat !== '@') use(value, path)
  }
  const place = `commands[${commandIndex}]`
  if (type === 'cell.set') check(cell, `${place}.cell`)
  if (type !== 'range.setCells') return
  for (const [row, line] of (cells as readonly (readonly unknown[])[]).entries()) {
    for (const [column, one] of line.entries()) check(one, `${place}.cells[${row}][${column}]`)
  }
}

/** Numbers without a leading zero, which would be a code, and days that begin with a digit. */
const readsAsNumber = (text: string) =>
  /^[^\p{L}\d]*(?:[1-9]|0(?!\d))/u.test(text) &&
  text.length < 16 &&
  (recognizeNumberInput(text) ?? recognizeDateTimeInput(text)) !== undefined

/** What callers should know of cells that they have written: formulas leave out numbers that are texts. */
export function notesOnTexts(commands: readonly AiCommandInput[]): string[] {
  // By readsAsNumber, "007" stays out as a code, while "0.5" goes on to the recognizers, since no
  // digit follows its zero. Texts of 16 characters or more stay out too. Dates are tried only when
  // the text is no number.
  const found: string[] = []
  for (const [index, command] of commands.entries()) {
    eachText(command, index, (value, path) => {
      if (readsAsNumber(value)) found.push(`${path}.value ${JSON.stringify(value)}`)
    })
  }
  if (found.length === 0) return []
  // Five finds give the first three and "and 2 more", which keeps the note short however much was
  // written.
  const others = found.length > 3 ? ` and ${found.length - 3} more` : ''
  return [
    `Written as text, which sums and charts leave out: ${found.slice(0, 3).join(', ')}${others}. Give numbers without quotes, with a numberFormat for their look, and days as formulas such as =DATE(2026,5,4).`,
  ]
}

/** What callers should know of formulas that they have written: a function, name or sheet in them may not exist. */
export function notesOnFormulas(
  commands: readonly AiCommandInput[],
  valueOf: (sheet: string, address: string) => unknown,
): string[] {
  // Filled on the side while found is computed, so it may be read only after that.
  const circular: string[] = []
  const found = commands.flatMap(({ type, sheet, address, range, cell, cells }) => {
    const lines = type === 'cell.set' ? [[cell]] : type === 'range.setCells' ? (cells as readonly unknown[][]) : []
    if (lines.length === 0) return []
    // The matrix begins at the first cell of the range, or at the one address of cell.set. The
    // places below are counted from there: for C5, the entry cells[1][2] lands in E6.
    const { row, column } = parseRangeAddress((address ?? range) as string).start
    return lines.flatMap((line, down) =>
      line.flatMap((one, right) => {
        const { formula } = (one ?? {}) as { readonly formula?: string }
        if (formula === undefined) return []
        const place = formatCellAddress({ row: row + down, column: column + right })
        // Has to give the calculated result, so the commands must have been applied by now.
        const value = valueOf(sheet as string, place)
        if (value === '#CYCLE!') circular.push(`${place} ${formula}`)
        // Other errors, such as a division by zero, come from the data and not from a wrong name,
        // so they aren't mentioned.
        return value === '#NAME?' || value === '#REF!' ? [`${place} ${formula} shows ${value}`] : []
      }),
    )
  })
  const listed = (all: readonly string[]) =>
    `${all.slice(0, 3).join(', ')}${all.length > 3 ? ` and ${all.length - 3} more` : ''}`
  return [
    ...(found.length
      ? [
          `Formulas that name what doesn’t exist: ${listed(found)}. Functions have their English names; context.get lists the sheets.`,
        ]
      : []),
    ...(circular.length
      ? [`Formulas that read their own cell, or one that reads it, and so have no result: ${listed(circular)}.`]
      : []),
  ]
}

/** What callers should know of cells that they merge: one keeps what it held. The answer is to be asked after the change. */
export function notesOnMerges(
  commands: readonly AiCommandInput[],
  cellsOf: (sheet: string) => SheetCells | undefined,
): () => string[] {
  // Counts cells with a formula, even one whose result is empty, or with a value other than null,
  // undefined and "". A 0 or false counts as filled. A sheet that isn't found counts as empty.
  const countFilled = ({ sheet, range }: AiCommandInput) => {
    const placed = [...cellsIn(cellsOf(sheet as string) ?? {}, parseRangeAddress(range as string))]
    return placed.filter(({ cell: { value, formula } }) => formula !== undefined || (value ?? '') !== '').length
  }
  // Counted at once, while the cells still hold their contents. Counting within the returned
  // function would find the same number twice and report no loss.
  const merges = commands.filter(({ type }) => type === 'range.merge').map((one) => [one, countFilled(one)] as const)
  return () =>
    merges.flatMap(([merge, before]) => {
      // With 4 filled cells before and 1 after, 3 are lost. cellsOf must give the current cells at
      // each call for this difference to show.
      const lost = before - countFilled(merge)
      const text = `Merging ${merge.range as string} has emptied ${lost} cells that held something: merged cells show the first one only. To bring their contents back, unmerge them and write these anew.`
      return lost > 0 ? [text] : []
    })
}

/** What callers should know of cells that they have written right below a table: it doesn't take them in by itself. */
export function notesBelowTables(
  commands: readonly AiCommandInput[],
  tablesOf: (sheet: string) => readonly TableRecord[],
): string[] {
  const found = commands.flatMap(({ type, sheet, address, range }) => {
    if (type !== 'cell.set' && type !== 'range.setCells') return []
    // The first cell of what is written decides.
    const { row, column } = parseRangeAddress((address ?? range) as string).start
    return tablesOf(sheet as string).filter((table) => {
      const { start, end } = parseRangeAddress(table.range)
      // For a table in A1:C10, writing at B11 is noted, but not at B12 or D11. A table with a
      // totals row is left out.
      return !table.totalsRow && row === end.row + 1 && column >= start.column && column <= end.column
    })
  })
  // Several commands below one table give one note. The Set compares by identity, so this holds as
  // long as tablesOf hands out the same record each time.
  return [...new Set(found)].map(
    ({ name, range }) =>
      `Written below table ${name}, which ends with ${range}: its filter, pivot tables and formulas leave these cells out. To make them rows of it, use table.update with a patch.range.`,
  )
}

/** A formula that is given as a value would stand in its cell as text, and nothing would be calculated. */
function assertFormulasAreMeant(command: AiCommandInput, commandIndex: number): void {
  eachText(command, commandIndex, (value, path) => {
    // A lone "=" and texts that begin with "==" or "=>" aren't taken for formulas and stay
    // allowed.
    if (!/^=[^=>]/.test(value)) return
    throw new SpreadsheetAiError(
      'InvalidArgument',
      `${path}.value is a formula, which cells take as formula: {"formula": ${JSON.stringify(value)}}. To show it as text, use cell.richText.set.`,
      { commandIndex, path: `${path}.value` },
    )
  })
}

/** What a format says of its own accord: quoted words, signs after a backslash, and colours. */
const OWN_WORDS = /"[^"]*"|\\.|\[[^\]]*\]/g

/** "currency" is a word to a format: every amount would show it instead of itself. */
function assertNumberFormatsShow(value: unknown, path: string, commandIndex: number): void {
  // Walks through the whole command, so a numberFormat is found at any depth, whether in a cell of
  // a matrix or in a style. The path grows along the way, as in
  // commands[0].cells[1][2].style.numberFormat.
  if (typeof value !== 'object' || value === null) return
  for (const [key, one] of Object.entries(value)) {
    const place = Array.isArray(value) ? `${path}[${key}]` : `${path}.${key}`
    if (key !== 'numberFormat' || typeof one !== 'string') {
      assertNumberFormatsShow(one, place, commandIndex)
      continue
    }
    // A code such as [Red]"none" has nothing left once its own words are gone, so it is meant that
    // way and passes.
    const isOfWords = /[\p{L}\d]/u.test(one.replace(OWN_WORDS, ''))
    // Other codes must keep a placeholder or a letter from a to z outside their own words after
    // completion; without one, no part of the number or date would show.
    if (!isOfWords || /[0#?@a-z]/i.test(completeFormatCode(one).replace(OWN_WORDS, ''))) continue
    throw new SpreadsheetAiError(
      'InvalidArgument',
      `${place}: cells would show ${JSON.stringify(one)} instead of their numbers. Codes are such as "#,##0.00 €", "0%", "dd/mm/yyyy", "hh:mm" and "@" for text; words that are meant stand in quotes within the code.`,
      { commandIndex, path: place },
    )
  }
}

/**
 * Upper and lower case don't matter here, but the whole name must match: TableStyleLight22 fails.
 */
const BUILT_IN_TABLE_STYLE = /^TableStyle(?:Light(?:[1-9]|1\d|2[01])|Medium(?:[1-9]|1\d|2[0-8])|Dark(?:[1-9]|1[01]))$/i

/** A table of a style that doesn't exist would look like none. Files may bring styles of their own, which their tables name. */
export function assertTableStyles(actions: readonly SpreadsheetAction[], tables: readonly TableRecord[]): void {
  // The index goes into the message as the command's, so actions must stand in the same order as
  // the commands they came from.
  for (const [commandIndex, action] of actions.entries()) {
    const isNew = action.type === 'table.create'
    const name = isNew ? action.options?.style : action.type === 'table.style.set' ? action.name : undefined
    // An action without a style passes. A name that isn't built in must equal, letter for letter,
    // the style of one of the given tables.
    if (!name || BUILT_IN_TABLE_STYLE.test(name) || tables.some(({ style }) => style.name === name)) continue
    const path = `commands[${commandIndex}].${isNew ? 'options.style' : 'name'}`
    throw new SpreadsheetAiError(
      'InvalidArgument',
      `${path}: there is no table style ${JSON.stringify(name)}. There are TableStyleLight1 to 21, TableStyleMedium1 to 28 and TableStyleDark1 to 11.`,
      { commandIndex, path },
    )
  }
}

/** A drawing as pixels, as when people insert one: other programs show an empty frame for a drawing alone. */
async function shownPicture(data: unknown): Promise<unknown> {
  // Anything but an SVG data URL comes back as it is, and so does one that parseDataUrl gives
  // nothing for.
  const found = typeof data === 'string' && /^data:image\/svg/i.test(data) ? parseDataUrl(data) : undefined
  if (!found) return data
  const drawing = new Blob([found.bytes], { type: found.mediaType })
  const picture = await picturePixels(drawing)
  // Getting the very same Blob back means that no pixels were made, so the original data URL is
  // kept instead of being encoded again.
  return picture === drawing ? data : toDataUrl(new Uint8Array(await picture.arrayBuffer()), picture.type)
}

function assertWords(text: unknown, commandIndex: number): void {
  // Spaces and line breaks alone don't count as words.
  if (String(text).trim()) return
  const path = `commands[${commandIndex}].text`
  throw new SpreadsheetAiError('InvalidArgument', `${path}: a comment needs words.`, { commandIndex, path })
}

/** Turns a caller's command into the action that is applied. */
export async function prepareAiWriteAction(
  command: AiCommandInput,
  commandIndex: number,
  actor: AiActor,
  resolveResource: ResourceResolver | undefined,
): Promise<SpreadsheetAction> {
  const resolve = (path: unknown, kind: 'image' | 'externalLink' | 'hyperlink') => {
    // Something other than a string is passed on, so a missing path needs no resolver.
    if (typeof path !== 'string') return path
    // Without a resolver a path is refused; passed on, it would end up in the action as if it were
    // the image or target itself.
    if (!resolveResource) {
      throw new SpreadsheetAiError('PermissionDenied', `${command.type} requires a Host resource resolver`, {
        commandIndex,
      })
    }
    return resolveResource(path, { kind, action: command })
  }
  const resolvePicture = async (path: unknown) => shownPicture(await resolve(path, 'image'))
  const { patch, hyperlink, options } = command as Readonly<
    Record<string, Readonly<Record<string, unknown>> | undefined>
  >
  // The given fields come last and win over the command's own, which itself stays unchanged.
  const action = (fields: Readonly<Record<string, unknown>>) =>
    ({ ...command, ...fields }) as unknown as SpreadsheetAction
  // Both checks come before anything is resolved, so the host isn't asked for a file on behalf of
  // a command that is then refused.
  assertFormulasAreMeant(command, commandIndex)
  assertNumberFormatsShow(command, `commands[${commandIndex}]`, commandIndex)
  switch (command.type) {
    case 'comment.add':
      assertWords(command.text, commandIndex)
      // Replaces whatever author the command may have brought along.
      return action({ author: actor })
    case 'comment.update':
      assertWords(command.text, commandIndex)
      return action({})
    case 'drawing.image.add': {
      // The path is taken out, so the action holds the picture's data and not the host's path.
      const { path, ...image } = command
      return { ...image, data: await resolvePicture(path) } as unknown as SpreadsheetAction
    }
    case 'drawing.update': {
      // Without a path, no data is added to the patch, and a change of other fields alone needs no
      // resolver.
      const { path, ...fields } = patch!
      return action({ patch: path === undefined ? fields : { ...fields, data: await resolvePicture(path) } })
    }
    case 'externalLink.create':
      return action({ target: await resolve(command.target, 'externalLink') })
    case 'externalLink.update':
      // A patch without a target must not gain one, not even as undefined, so the field is added
      // only when it was given.
      return action({
        patch: {
          ...patch,
          ...(patch!.target !== undefined && { target: await resolve(patch!.target, 'externalLink') }),
        },
      })
    case 'hyperlink.set':
      // A command without a link, or whose link has no target, has nothing to resolve and passes
      // as it is.
      return hyperlink?.target === undefined
        ? action({})
        : action({ hyperlink: { ...hyperlink, target: await resolve(hyperlink.target, 'hyperlink') } })
    case 'range.fill':
      assertGoesOn(command, commandIndex)
      return action({})
    case 'range.setCells':
      assertCellsFit(command, commandIndex)
      // Formulas stay as they were written, unless the caller says where they came from.
      return options?.sourceStart === undefined && options?.translateFormulas === undefined
        ? action({ options: { ...options, translateFormulas: false } })
        : action({})
  }
  // Every type without a case above is applied with the fields that the caller sent.
  return action({})
}
