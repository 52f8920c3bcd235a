/*
 * Picks the lists of records out of a parsed fragment. Small predicates are combined, when the
 * module loads, into one check for each kind of record, and readRecords runs that table over the
 * fragment. An entry that fails its check is dropped alone, and the rest of its list stays.
 */
import type { FragmentRecords } from './fragment-records'

type Fields = Readonly<Record<string, unknown>>

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isText = (value: unknown) => typeof value === 'string'
/**
 * Lets undefined through but not null, so a member that is there as null fails the entry.
 */
const isAbsentOr = (isSound: (value: unknown) => boolean) => (value: unknown) => value === undefined || isSound(value)
const isListOf = (isSound: (value: unknown) => boolean) => (value: unknown) =>
  Array.isArray(value) && value.every(isSound)
/**
 * Looks at the named members only. An absent one reaches its check as undefined, which is why
 * optional ones are wrapped in isAbsentOr.
 */
const isWith = (members: Readonly<Record<string, (value: unknown) => boolean>>) => (value: unknown) =>
  isRecord(value) && Object.entries(members).every(([key, isSound]) => isSound(value[key]))

const texts = isAbsentOr(isListOf(isText))
const format = isAbsentOr(isRecord)
const isLink = isAbsentOr(isWith({ url: isAbsentOr(isText), anchor: isAbsentOr(isText) }))
const isRun = isWith({
  text: isText,
  format,
  hyperlink: isLink,
  field: isAbsentOr(isWith({ instruction: isText })),
  revision: isAbsentOr(isWith({ id: isText, type: isText })),
  comments: texts,
  controls: texts,
})
const body = isAbsentOr(isListOf(isWith({ runs: isListOf(isRun), format, styleId: isAbsentOr(isText) })))
const isNote = isWith({ id: isText, text: isText, body, customMark: isAbsentOr(isText) })
const isMessage = isWith({ id: isText, author: isText, text: isText, body })
const isStyle = isWith({
  id: isText,
  name: isText,
  basedOn: isAbsentOr(isText),
  textFormat: format,
  paragraphFormat: format,
})
const isLevel = isWith({
  level: (value) => typeof value === 'number',
  start: (value) => typeof value === 'number',
  format: isText,
  levelText: isText,
})

/**
 * Keyed by each member of FragmentRecords, so adding a kind of record there without a check here
 * doesn't compile.
 */
const sound: { readonly [Key in keyof Required<FragmentRecords>]: (value: unknown) => boolean } = {
  footnotes: isNote,
  endnotes: isNote,
  // The cast holds because isMessage has already proved a record when the right side runs.
  comments: (value) => isMessage(value) && isAbsentOr(isListOf(isMessage))((value as Fields).replies),
  revisions: isWith({ id: isText, type: isText, status: isText }),
  contentControls: isWith({
    id: isText,
    parentId: isAbsentOr(isText),
    inlineNodeId: isAbsentOr(isText),
    blockIds: texts,
    rootBlockIds: texts,
    rowIds: texts,
  }),
  styles: isStyle,
  tableStyles: isStyle,
  numberingDefinitions: isWith({ id: isText, kind: isText, levels: isListOf(isLevel) }),
}

/** Nothing that comes in makes the page fetch something, or changes the text by itself later. */
const isQuiet = (value: unknown) => !isRecord(value) || !/url\s*\(|image-set\s*\(/i.test(JSON.stringify(value))

function withoutSuggestion(comment: Fields): Fields {
  const { suggestion: _, ...rest } = comment
  return rest
}

/** The records beside the text of a fragment from outside. Those that aren't sound are left out, and the text loses their marks. */
export function readRecords(fragment: Fields): FragmentRecords {
  const read = Object.entries(sound).flatMap(([key, isSound]) => {
    const list = fragment[key]
    // flatMap takes away one level of arrays: an empty one leaves the key out, and the doubled
    // brackets below keep key and list together as a pair.
    if (!Array.isArray(list)) return []
    const kept = list.filter((one) => isSound(one) && isQuiet(one))
    return [[key, key === 'comments' ? kept.map(withoutSuggestion) : kept]]
  })
  return Object.fromEntries(read) as FragmentRecords
}
