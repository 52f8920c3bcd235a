/*
 * Sends a colour request as JSON through the kernel's memory to the host and parses the JSON it
 * answers with. Without the host's function the answer is undefined.
 */
import type { KernelFrame } from '../../frame'
import type { ColourRequest, Rgb } from './colours'

type ColourCall = (offset: number, length: number, answerSlot: number) => number

/** Lets the host convert colours of a profile. The answer's bytes belong to the kernel. */
export function askForColour({ imports, memory }: KernelFrame): (request: ColourRequest) => Rgb | undefined {
  const color = imports.vornhall_ofd_host_v1?.color as ColourCall | undefined
  return (request) => {
    if (!color) return undefined
    const bytes = new TextEncoder().encode(JSON.stringify(request))
    const offset = memory.alloc(bytes.length)
    memory.view(offset, bytes.length).set(bytes)
    // The host writes here where its answer stands and how long it is, four bytes each, lowest
    // first.
    const slot = memory.alloc(8)
    memory.view(slot, 8).fill(0)
    try {
      const status = color(offset, bytes.length, slot)
      const place = memory.view(slot, 8)
      const view = new DataView(place.buffer, place.byteOffset, 8)
      const [answer, length] = [view.getUint32(0, true), view.getUint32(4, true)]
      const reply = JSON.parse(new TextDecoder().decode(memory.view(answer, length))) as Rgb
      // Freed before the status is looked at, so a refused request gives its answer back too.
      memory.dealloc(answer)
      return status === 0 ? reply : undefined
    } finally {
      memory.dealloc(slot)
      memory.dealloc(offset)
    }
  }
}
