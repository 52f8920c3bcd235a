/** One letter, known by itself wherever it goes. */
export interface Letter {
  readonly sign: string
}

export const textOf = (letters: readonly Letter[]) => letters.map(({ sign }) => sign).join('')

/**
 * What people have cut at the same time, until they paste it. Nothing in a paste says where its words come from, but
 * whoever pastes has cut them before.
 */
export class CutWords {
  private cuts: { readonly by: string | undefined; readonly letters: readonly Letter[] }[] = []

  /** `by` is nothing for what was cut here. */
  note(by: string | undefined, letters: readonly Letter[]): void {
    if (letters.length > 0) this.cuts.push({ by, letters })
  }

  /** The letters that somebody pastes, as they were where they were cut. */
  pastedBy(by: string | undefined, text: string): readonly Letter[] {
    return this.cuts.findLast((one) => one.by === by && textOf(one.letters) === text)?.letters ?? []
  }

  clear(): void {
    this.cuts = []
  }
}
