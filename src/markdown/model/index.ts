export {
  blockKinds,
  markdownActionDescriptors,
  markdownEditorActions,
  normalizeMarkdownAction,
  sourceRangeSchema,
  textMarks,
  type BlockKind,
  type BlockOptions,
  type MarkdownAction,
  type MarkdownActionDescriptor,
  type TextMark,
} from './actions'
export type { ApplyAnswer, ApplyOptions, ChangeOrigin, MarkdownChange, MarkdownSnapshot } from './change'
export {
  mapOffset,
  mapSelection,
  markdownType,
  planMarkdownEdit,
  writeBetween,
  writeTable,
  writeDestination,
  type Replacement,
} from './edits'
export { aroundAddresses, codeSpan, escapeMarkdown } from './escape'
export { turnMark, type WordMark } from './inline-marks'
export { joinInline, writeMarked } from './marked-text'
export { writeMath } from './math-scan'
export { invalidArgument, MarkdownEditorError, type MarkdownErrorCode } from './error'
export { countLineBreaks, lineBreakOf, lineOffset, splitLines, type LineBreak } from './line-breaks'
export {
  clampRange,
  clampSelection,
  noSelection,
  requireOffset,
  requireRange,
  type MarkdownSelection,
  type SourceRange,
} from './source-range'
export {
  assertMarkdownRevision,
  checkMarkdownBatch,
  checkMarkdownWrites,
  markdownReadResult,
  markdownWriteResult,
} from './batch'
export {
  findMarkdownCommand,
  isMarkdownActionType,
  markdownCommands,
  markdownManifest,
  markdownReadCommands,
  type MarkdownCommandDescriptor,
  type MarkdownHostAbilities,
  type MarkdownManifest,
  type MarkdownManifestRequest,
} from './commands'
export {
  frontMatterTitle,
  parseFrontMatterEntries,
  splitFrontMatter,
  type FrontMatter,
  type FrontMatterEntry,
} from './front-matter'
export { HeadingIds, type MarkdownHeading } from './headings'
export {
  extractMarkdownHeadings,
  readMarkdownStructure,
  StructureReading,
  type MarkdownSection,
  type MarkdownStructure,
} from './structure'
export { findRanges, longData } from './occurrences'
export { placeOfStep, smallestChange } from './text-difference'
export {
  attributesAtEnd,
  createMarkdownParser,
  mathTokenType,
  noteAttributes,
  noteReferences,
  plainTextOf,
  type MarkdownParserOptions,
} from './parser'
export {
  checkMarkdownFields,
  findMarkdownText,
  readContext,
  readMarkdown,
  validateMarkdownReadCommand,
  type MarkdownFindMatch,
  type MarkdownFindResult,
  type MarkdownLocation,
  type MarkdownReadCommand,
  type MarkdownReadSource,
} from './reads'
export { TextBuffer, type SourceText } from './text-buffer'
export { wordStretches } from './word-stretches'
