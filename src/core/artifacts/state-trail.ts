/**
 * Names the states that a document goes through, so that a state to which people undo is known again: a saved document
 * counts as saved once more when a change was taken back.
 */
export class StateTrail {
  private last = 0
  private states = [0]
  private at = 0

  /** Equal ids mean equal content. */
  get stateId(): number {
    return this.states[this.at]!
  }

  /** One step that can be undone. */
  changed(): void {
    this.states.splice(++this.at, Infinity, ++this.last)
  }

  /** More of the last step: both are undone together. */
  joined(): void {
    this.states.splice(this.at, Infinity, ++this.last)
  }

  /** A step that is undone after the last one. */
  changedBelow(): void {
    this.states.splice(this.at++, Infinity, ++this.last, ++this.last)
  }

  undone(): void {
    if (this.at > 0) this.at--
    else this.replaced()
  }

  redone(): void {
    if (this.at < this.states.length - 1) this.at++
    else this.replaced()
  }

  /** A change that undoing leaves alone: from here on no state is as it was before. */
  replaced(): void {
    this.states = [++this.last]
    this.at = 0
  }
}
