/** Letters in a row that name a list of texts. */
const LETTERS = 3
/** Texts with more letters than that take too much room. */
const MOST_LETTERS = 4_000_000

const RUN = /~[*?~]|[*?]|[^*?~]+|~/gs

/** The parts of a text with wildcards that must stand in a text as they are. */
function writtenParts(pattern: string): string[] {
  const parts = ['']
  for (const [part] of pattern.matchAll(RUN)) {
    if (part === '*' || part === '?') parts.push('')
    else parts[parts.length - 1] += part.length === 2 && part.startsWith('~') ? part.slice(1) : part
  }
  return parts
}

/** Letters that patterns take as equal have the same upper case. */
const folded = (text: string) => text.toUpperCase()

/** Different letters may share a name: whoever asks looks at what is found. */
const nameAt = (text: string, place: number) =>
  ((text.charCodeAt(place) & 1023) << 20) |
  ((text.charCodeAt(place + 1) & 1023) << 10) |
  (text.charCodeAt(place + 2) & 1023)

/** Finds texts by letters that stand in them. */
export class TextIndex {
  private readonly byLetters = new Map<number, number[]>()

  private constructor(private readonly texts: readonly string[]) {
    for (const [index, text] of texts.entries()) {
      const letters = folded(text)
      for (let place = 0; place + LETTERS <= letters.length; place++) {
        const name = nameAt(letters, place)
        const known = this.byLetters.get(name)
        if (!known) this.byLetters.set(name, [index])
        else if (known.at(-1) !== index) known.push(index)
      }
    }
  }

  static of(texts: readonly string[]): TextIndex | undefined {
    let letters = 0
    for (const text of texts) letters += text.length
    return letters > MOST_LETTERS ? undefined : new TextIndex(texts)
  }

  /** The texts that may match a text with wildcards: those that aren't among them don't. */
  candidates(pattern: string): readonly string[] {
    let fewest: readonly number[] | undefined
    for (const part of writtenParts(pattern).map(folded)) {
      for (let place = 0; place + LETTERS <= part.length; place++) {
        const found = this.byLetters.get(nameAt(part, place)) ?? []
        if (!fewest || found.length < fewest.length) fewest = found
      }
    }
    return fewest ? fewest.map((index) => this.texts[index]!) : this.texts
  }
}
