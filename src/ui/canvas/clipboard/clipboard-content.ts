/** What a copy produces. */
export interface ClipboardContent {
  readonly plainText: string
  readonly html?: string
  readonly customFormats?: readonly CustomFormat[]
  /** Further formats, which stay in this page until a paste in one of this browser's pages asks for them. */
  readonly laterFormats?: readonly LaterFormat[]
  readonly binaryFormats?: readonly BinaryFormat[]
  /** One custom format, as older writers give it; counts as the first of `customFormats`. */
  readonly customMime?: string
  readonly customPayload?: string
}

export interface CustomFormat {
  readonly mime: string
  readonly payload: string
}

/** A custom format of so much content that whoever copies would have to wait for it. */
export interface LaterFormat {
  readonly mime: string
  write(): string
}

export interface BinaryFormat {
  readonly mime: string
  /** May still be drawn while the copy goes on. */
  readonly data: Blob | Promise<Blob>
}

/** What a paste finds. */
export interface ClipboardReadResult {
  readonly plainText: string
  readonly html: string
  /** Texts of the formats that were asked for, by MIME type as it was written in the request. */
  readonly custom: Readonly<Record<string, string>>
  readonly images: readonly Blob[]
  /** `unavailable`: this platform reads the clipboard only in a paste event. */
  readonly readStatus: 'success' | 'unavailable' | 'denied' | 'failed'
}

export const emptyReadResult: ClipboardReadResult = {
  plainText: '',
  html: '',
  custom: {},
  images: [],
  readStatus: 'success',
}

/** Whether there is anything to paste; the read status says why there is not. */
export const hasPasteableContent = ({ plainText, html, custom, images }: ClipboardReadResult): boolean =>
  plainText !== '' || html !== '' || images.length > 0 || Object.keys(custom).length > 0

export const normalizeMimeType = (mime: string): string => mime.trim().toLowerCase()

/** Without empty ones, each once. */
export const normalizeMimeTypes = (types: readonly string[]): string[] => [
  ...new Set(types.map(normalizeMimeType).filter(Boolean)),
]

/** EMF and WMF, by the names that systems give them. */
export const isMetafileType = (mime: string): boolean =>
  /^(?:image|application|windows)\/(?:x-)?(?:emf|wmf|msmetafile|metafile|enhanced-metafile)$/i.test(mime.trim())

export const customFormatsOf = ({
  customMime,
  customPayload,
  customFormats = [],
}: Partial<ClipboardContent>): readonly CustomFormat[] =>
  customMime && customPayload !== undefined && customPayload !== null
    ? [{ mime: customMime, payload: customPayload }, ...customFormats]
    : customFormats

/** Also those that are written only now. */
export const allFormatsOf = (content: ClipboardContent): readonly CustomFormat[] => [
  ...customFormatsOf(content),
  ...(content.laterFormats ?? []).map(({ mime, write }) => ({ mime, payload: write() })),
]

/** Each addition replaces the texts it has and the formats that it shares with what came before. */
export function mergeClipboardContent(
  base: ClipboardContent,
  additions: readonly Partial<ClipboardContent>[],
): ClipboardContent {
  const custom = new Map<string, CustomFormat>()
  const binary = new Map<string, BinaryFormat>()
  let { plainText, html } = base
  for (const content of [base, ...additions]) {
    plainText = content.plainText ?? plainText
    html = content.html ?? html
    for (const { mime, payload } of customFormatsOf(content)) {
      const type = normalizeMimeType(mime)
      if (type && payload !== undefined && payload !== null) custom.set(type, { mime: type, payload })
    }
    for (const { mime, data } of content.binaryFormats ?? []) {
      const type = normalizeMimeType(mime)
      if (type) binary.set(type, { mime: type, data })
    }
  }
  return {
    plainText,
    ...(html !== undefined && html !== null && { html }),
    ...(custom.size > 0 && { customFormats: [...custom.values()] }),
    ...(base.laterFormats && { laterFormats: base.laterFormats }),
    ...(binary.size > 0 && { binaryFormats: [...binary.values()] }),
  }
}

/**
 * A copied page for the browser, which marks on its own where a fragment begins and ends: with other marks inside, the
 * caret of a mail stands before what was pasted.
 */
export const unmarkedPage = (html: string): string => html.replaceAll(/<!--(?:Start|End)Fragment-->/g, '')
