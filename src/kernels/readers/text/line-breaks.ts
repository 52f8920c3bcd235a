/**
 * How a file ends its lines. The text that is edited has a single unit for every break: "\n" for the
 * file's usual one, "\r" and a unit that the text lacks for the other two. So breaks that differ keep
 * their kind wherever edits move them, and offsets count each as one.
 */
export interface LineBreaks {
  /** The usual one: "\n", "\r\n" or "\r". */
  readonly separator: string
  /** What each unit stands for. */
  readonly byUnit: Readonly<Record<string, string>>
  readonly hasOthers: boolean
  /** Matches any unit that stands for a break. */
  readonly units: RegExp
}

const kinds = ['\n', '\r\n', '\r']

/** Finds the breaks of a text and gives it with one unit for each. */
export function readLineBreaks(text: string): { text: string; breaks: LineBreaks } {
  const counts = countBreaks(text)
  const separator = kinds.reduce((most, kind) => (counts[kind]! > counts[most]! ? kind : most))
  const [second, third] = kinds.filter((kind) => kind !== separator) as [string, string]
  const hasOthers = counts[second]! + counts[third]! > 0
  const spare = spareUnit(text)
  const breaks: LineBreaks = {
    separator,
    byUnit: { '\n': separator, '\r': second, [spare]: third },
    hasOthers,
    units: new RegExp(`[\n\r${spare}]`, 'g'),
  }
  if (!hasOthers) return { text: separator === '\n' ? text : text.replaceAll(separator, '\n'), breaks }
  const unitOf: Record<string, string> = { [separator]: '\n', [second]: '\r', [third]: spare }
  return { text: text.replace(/\r\n|[\r\n]/g, (kind) => unitOf[kind]!), breaks }
}

/** Text from an editor: whatever breaks it has become the file's usual one. */
export function adoptText(text: string, breaks: LineBreaks): string {
  const adopted = text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
  const spare = Object.keys(breaks.byUnit)[2]!
  return adopted.includes(spare) ? adopted.replaceAll(spare, '\ufffd') : adopted
}

/** The text for an editor, in which all breaks are "\n". */
export function showText(text: string, breaks: LineBreaks): string {
  return breaks.hasOthers ? text.replace(breaks.units, '\n') : text
}

/** The text as the file has it. */
export function writeLineBreaks(text: string, breaks: LineBreaks): string {
  if (breaks.hasOthers) return text.replace(breaks.units, (unit) => breaks.byUnit[unit]!)
  return breaks.separator === '\n' ? text : text.replaceAll('\n', breaks.separator)
}

function countBreaks(text: string): Record<string, number> {
  let [lineFeeds, both, returns] = [0, 0, 0]
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
    if (text.charCodeAt(at - 1) === 13) both++
    else lineFeeds++
  }
  for (let at = text.indexOf('\r'); at >= 0; at = text.indexOf('\r', at + 1)) returns++
  return { '\n': lineFeeds, '\r\n': both, '\r': returns - both }
}

/** Noncharacters, which texts have no use for; one of them surely doesn't occur. */
function spareUnit(text: string): string {
  for (let unit = 0xfdd0; unit < 0xfdf0; unit++) {
    const character = String.fromCharCode(unit)
    if (!text.includes(character)) return character
  }
  return '\uffff'
}
