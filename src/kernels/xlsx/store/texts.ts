import type { TextRun } from '@/spreadsheet/session/model'

/**
 * The texts that cells hold as constants, by number: first those of the file's shared strings, in their order, then
 * what was typed. Entries stay for the life of the workbook and are shared with its checkpoints.
 */
export class TextTable {
  private readonly texts: string[] = []
  private readonly runs = new Map<number, readonly TextRun[]>()
  private readonly anchors = new Map<number, Readonly<Record<string, string>>>()
  /** Numbers of plain texts that were added after the file's. */
  private readonly added = new Map<string, number>()

  get size(): number {
    return this.texts.length
  }

  get(number: number): string {
    return this.texts[number] ?? ''
  }

  /** The formatted runs of a text, if it has them. */
  runsOf(number: number): readonly TextRun[] | undefined {
    return this.runs.get(number)
  }

  /** The attributes by which other documents refer to a text of the file. */
  anchorsOf(number: number): Readonly<Record<string, string>> | undefined {
    return this.anchors.get(number)
  }

  setAnchors(number: number, anchors: Readonly<Record<string, string>>): void {
    this.anchors.set(number, anchors)
  }

  /** An entry of the file: always a new number. */
  append(text: string, runs?: readonly TextRun[]): number {
    const number = this.texts.push(text) - 1
    if (runs) this.runs.set(number, runs)
    return number
  }

  /** The number of a plain text. */
  add(text: string): number {
    let number = this.added.get(text)
    if (number === undefined) this.added.set(text, (number = this.append(text)))
    return number
  }
}
