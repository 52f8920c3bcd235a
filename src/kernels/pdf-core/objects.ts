/** What a PDF file is made of. Numbers, booleans and null are themselves; a list is an array. */
export type PdfValue =
  | null
  | boolean
  | number
  | PdfName
  | PdfString
  | PdfRef
  | PdfDict
  | PdfStream
  | readonly PdfValue[]

const names = new Map<string, PdfName>()

/** A name without its slash, one letter for each byte. Equal names are the same object. */
export class PdfName {
  private constructor(readonly text: string) {}

  static of(text: string): PdfName {
    let name = names.get(text)
    if (!name) names.set(text, (name = new PdfName(text)))
    return name
  }
}

export class PdfString {
  constructor(
    readonly bytes: Uint8Array,
    /** Whether the file wrote it in hexadecimal. */
    readonly isHex = false,
  ) {}
}

export class PdfRef {
  constructor(
    readonly number: number,
    readonly generation = 0,
  ) {}

  /** The form by which objects are named outside: "12R", or "12R1" with a generation. */
  get id(): string {
    return `${this.number}R${this.generation || ''}`
  }
}

/** Entries by name. One that was read belongs to its file: change a `copy` and set that. */
export class PdfDict {
  constructor(readonly entries: Map<string, PdfValue> = new Map()) {}

  static of(entries: Readonly<Record<string, PdfValue | undefined>>): PdfDict {
    const dict = new PdfDict()
    for (const [key, value] of Object.entries(entries)) if (value !== undefined) dict.entries.set(key, value)
    return dict
  }

  /** The entry as it is written, which may be a reference. */
  raw(key: string): PdfValue {
    return this.entries.get(key) ?? null
  }

  has(key: string): boolean {
    return this.entries.has(key)
  }

  copy(changes: Readonly<Record<string, PdfValue | undefined>> = {}): PdfDict {
    const entries = new Map(this.entries)
    for (const [key, value] of Object.entries(changes)) {
      if (value === undefined || value === null) entries.delete(key)
      else entries.set(key, value)
    }
    return new PdfDict(entries)
  }
}

export class PdfStream {
  constructor(
    readonly dict: PdfDict,
    /** As it is stored: compressed, and encrypted where `key` is set. */
    readonly data: Uint8Array,
    /** The object by whose number the data is encrypted. */
    readonly key?: PdfRef,
  ) {}
}

export const isDict = (value: PdfValue | undefined): value is PdfDict => value instanceof PdfDict
export const isName = (value: PdfValue | undefined, text?: string): value is PdfName =>
  value instanceof PdfName && (text === undefined || value.text === text)
export const isList = (value: PdfValue | undefined): value is readonly PdfValue[] => Array.isArray(value)

/** The dictionary of a dictionary or of a stream. */
export const dictOf = (value: PdfValue | undefined): PdfDict | undefined =>
  value instanceof PdfStream ? value.dict : value instanceof PdfDict ? value : undefined

export const latin1 = (bytes: Uint8Array): string => {
  let text = ''
  for (let start = 0; start < bytes.length; start += 8192) {
    text += String.fromCharCode(...bytes.subarray(start, start + 8192))
  }
  return text
}

export const latin1Bytes = (text: string): Uint8Array<ArrayBuffer> => {
  const bytes = new Uint8Array(text.length)
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index)
  return bytes
}
