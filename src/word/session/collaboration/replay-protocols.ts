/** What participants of a shared document can send one another, by the number in "docx-replay:6". */
export const docxReplayProtocols = {
  /** Media travel inside the transactions. */
  inlineMedia: 5,
  /** Media travel by their content address. */
  mediaAssets: 6,
  /** Inserted documents do so too. */
  documentAssets: 7,
  /** New page numbers of a contents list bring their labels along. */
  resolvedTocPages: 8,
  current: 8,
} as const
