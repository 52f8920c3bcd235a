/** Settles for everybody who waits for something that a broken connection may have swallowed. */
export class Interruption {
  end!: () => void
  readonly promise = new Promise<undefined>((resolve) => (this.end = () => resolve(undefined)))
}
