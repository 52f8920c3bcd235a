/*
 * Speaks the client side of the WebSocket protocol over a bare socket. An HTTP request asks for
 * the upgrade, and from then on incoming bytes gather in one buffer, out of which `read` cuts
 * whole frames: texts go to the caller, a ping is answered with its own payload, and a close frame
 * ends the socket. What goes out passes through `frame`, which masks it.
 */
import { randomBytes } from 'node:crypto'
import { get } from 'node:http'
import type { Socket } from 'node:net'

const TEXT = 1
const CLOSE = 8
const PING = 9
const PONG = 10

/** One frame as clients send it: masked. */
function frame(code: number, payload: Buffer): Buffer {
  const { length } = payload
  // Two bytes, then 0, 2 or 8 for the longer forms of the length, then 4 for the mask. A payload
  // of 300 bytes gets a head of 8: its second byte carries 126, bytes 2 and 3 the 300, and the
  // last four the mask.
  const head = Buffer.alloc(length < 126 ? 6 : length < 65_536 ? 8 : 14)
  head[0] = 0x80 | code
  head[1] = 0x80 | (length < 126 ? length : length < 65_536 ? 126 : 127)
  if (head.length === 8) head.writeUInt16BE(length, 2)
  if (head.length === 14) head.writeBigUInt64BE(BigInt(length), 2)
  const mask = randomBytes(4)
  mask.copy(head, head.length - 4)
  return Buffer.concat([head, payload.map((byte, index) => byte ^ mask[index % 4]!)])
}

/** Exchanges texts with a server on this machine, which Node.js can't do by itself in all versions that we support. */
export async function connectWebSocket(address: string, onText: (text: string) => void, onEnd: () => void) {
  const headers = {
    Connection: 'Upgrade',
    Upgrade: 'websocket',
    'Sec-WebSocket-Version': '13',
    'Sec-WebSocket-Key': randomBytes(16).toString('base64'),
  }
  const [socket, first] = await new Promise<[Socket, Buffer]>((resolve, reject) => {
    get(address.replace(/^ws/, 'http'), { headers })
      .on('upgrade', (_, opened, head) => resolve([opened as Socket, head]))
      .on('response', ({ statusCode }) => reject(new Error(`The browser answered ${statusCode}.`)))
      .on('error', reject)
  })
  let received = first
  let parts: Buffer[] = []
  function read() {
    while (received.length >= 2) {
      const short = received[1]! & 0x7f
      const start = short < 126 ? 2 : short === 126 ? 4 : 10
      if (received.length < start) return
      const length =
        short < 126 ? short : short === 126 ? received.readUInt16BE(2) : Number(received.readBigUInt64BE(2))
      // An incomplete frame stays in `received` and is tried again from its start when more data
      // comes.
      if (received.length < start + length) return
      const payload = received.subarray(start, start + length)
      const [isLast, code] = [(received[0]! & 0x80) !== 0, received[0]! & 0x0f]
      received = received.subarray(start + length)
      if (code === PING) socket.write(frame(PONG, payload))
      else if (code === CLOSE) socket.end()
      else if (code < CLOSE) {
        parts.push(payload)
        if (!isLast) continue
        // Joined before decoding, since a character may be split between two frames.
        const text = Buffer.concat(parts).toString()
        parts = []
        onText(text)
      }
    }
  }
  socket.on('data', (data: Buffer) => {
    received = Buffer.concat([received, data])
    read()
  })
  socket.on('close', onEnd)
  socket.on('error', onEnd)
  // Frames that came along with the answer to the upgrade raise no data event.
  read()
  return { send: (text: string) => socket.write(frame(TEXT, Buffer.from(text))), close: () => socket.destroy() }
}
