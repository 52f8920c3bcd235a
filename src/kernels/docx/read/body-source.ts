import type { SourcePart } from './context'

/** Where each child of the body stands in the source. Most are counted; the rest have a count of their own. */
export class BodyChildren {
  private readonly counted: number[] = []
  private readonly others: number[] = []
  /** Documents of older programs have paragraphs without identifiers. */
  lacksIds = false

  add(isCounted: boolean, start: number, end: number): string {
    const list = isCounted ? this.counted : this.others
    list.push(start, end)
    return `body-${isCounted ? 'block' : 'other'}-${list.length / 2 - 1}`
  }

  get(path: string): readonly [start: number, end: number] | undefined {
    const list = path.startsWith('body-block-') ? this.counted : this.others
    const at = 2 * Number(path.slice(11))
    return list[at] === undefined ? undefined : [list[at], list[at + 1]!]
  }

  /** All of them with their paths, in the order of the source. */
  list(): (readonly [path: string, start: number, end: number])[] {
    const all = [this.counted, this.others].flatMap((list, index) =>
      Array.from({ length: list.length / 2 }, (_, at) => {
        return [`body-${index === 0 ? 'block' : 'other'}-${at}`, list[2 * at]!, list[2 * at + 1]!] as const
      }),
    )
    return this.others.length > 0 ? all.sort((a, b) => a[1] - b[1]) : all
  }
}

/** Where the body's content stands in the main part. */
export interface BodySource {
  readonly part: SourcePart
  /** What stands between the body's tags, the last section's properties included. */
  readonly start: number
  readonly end: number
  readonly children: BodyChildren
  /**
   * Stretches of the source that belong together, such as a control with all its blocks, in order: where each begins, and
   * its first block. The last one ends where the last section's properties begin.
   */
  readonly groups: readonly { readonly start: number; readonly firstBlock: number }[]
  readonly groupsEnd: number
}
