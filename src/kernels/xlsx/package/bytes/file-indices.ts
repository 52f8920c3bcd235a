/**
 * Numbers under which texts and formats that edits added stand in the saved file. A number once given stays, because
 * sheets that don't change any more are kept packed from save to save.
 */
export class FileIndices {
  private readonly given = new Map<number, number>()

  constructor(
    /** How many entries the file has of its own; they keep their places. */
    readonly own: number,
    /** Places behind them that the file names, too, though nothing stands there. */
    readonly missing = 0,
  ) {}

  of(number: number): number {
    if (number < this.own) return number
    let index = this.given.get(number)
    if (index === undefined) this.given.set(number, (index = this.own + this.missing + this.given.size))
    return index
  }

  get hasAdded(): boolean {
    return this.given.size + this.missing > 0
  }

  /** Added entries in the order of their places. */
  added(): readonly number[] {
    return [...this.given.keys()]
  }
}
