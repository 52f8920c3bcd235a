/*
 * Opens a PDF from its bytes, reads its pages once, and answers what callers ask about its state.
 * The file and its pages are made together in the constructor and belong to the same bytes, so
 * other bytes need a new instance. Work that needs readable content calls `assertUnlocked` first,
 * which throws `PasswordRequired`.
 */
import { KernelFailure } from '@/kernels/frame'
import { isDict, PdfFile, type PdfPage, readPages } from '@/kernels/pdf-core'

/** The bytes that are open now, and what they are read as. */
export class PdfSource {
  readonly file: PdfFile
  readonly pages: readonly PdfPage[]

  constructor(
    bytes: Uint8Array,
    readonly password: string,
    readonly characterMaps: ReadonlyMap<string, Uint8Array> = new Map(),
  ) {
    this.file = new PdfFile(bytes, password, characterMaps)
    this.pages = readPages(this.file)
  }

  get id(): string {
    return this.file.id
  }

  get pageCount(): number {
    return this.pages.length
  }

  get flags() {
    const { crypt, isLocked, isRepaired } = this.file
    return { encrypted: crypt !== undefined, locked: isLocked, repaired: isRepaired, signed: this.isSigned }
  }

  /** Whether somebody has signed the document with a certificate. */
  get isSigned(): boolean {
    const { file } = this
    if (file.isLocked) return false
    const form = file.dict(file.catalog.raw('AcroForm'))
    const flags = file.number(form?.raw('SigFlags')) ?? 0
    // The flag alone isn't enough: a signature field without a dictionary as its value is still
    // waiting to be signed.
    return (
      (flags & 1) === 1 &&
      file.list(form?.raw('Fields')).some((field) => {
        const dict = file.dict(field)
        return file.name(dict?.raw('FT')) === 'Sig' && isDict(file.get(dict?.raw('V')))
      })
    )
  }

  assertUnlocked(): void {
    if (this.file.isLocked) {
      throw new KernelFailure('PasswordRequired', 'This PDF is protected by a password.')
    }
  }
}
