/** Bytes that are no text, or a text that its encoding can't hold. */
export class TextEncodingError extends Error {
  override readonly name = 'TextEncodingError'

  constructor(
    readonly code: 'InvalidEncoding' | 'BinaryData',
    message: string,
    /** What the message speaks of, so that it can be said in another language: `reason` names the sentence. */
    readonly details?: Readonly<Record<string, string | number>>,
  ) {
    super(message)
  }
}

/** A character that a file's encoding lacks. Nothing is written in its place. */
export class UnstorableCharacterError extends TextEncodingError {
  constructor(
    readonly character: string,
    readonly encoding: string,
    /** Position in the text, in UTF-16 units. */
    readonly offset: number,
    /** From 1. */
    readonly line: number,
  ) {
    const message = `Line ${line} holds the character ${character}, which ${encoding} can't store.`
    super('InvalidEncoding', message, { reason: 'UnstorableCharacter', line, character, encoding })
  }
}
