import { toDataUrl } from '@/ooxml'

/** Seconds from which on a sound is kept smaller. */
const LONG = 20

/** Lets the page read a sound of any kind that it can play. */
async function decoded(file: Blob): Promise<AudioBuffer> {
  const bytes = await file.arrayBuffer()
  // Only offline ones may read sounds before anybody has touched the page.
  const whole = await new OfflineAudioContext(2, 1, 44_100).decodeAudioData(bytes)
  if (whole.duration <= LONG) return whole
  const rate = 22_050
  const smaller = new OfflineAudioContext(1, Math.ceil(whole.duration * rate), rate)
  const source = new AudioBufferSourceNode(smaller, { buffer: whole })
  source.connect(smaller.destination)
  source.start()
  return smaller.startRendering()
}

function waveOf(sound: AudioBuffer): Uint8Array {
  const { numberOfChannels: channels, sampleRate, length } = sound
  const frame = 2 * channels
  const bytes = new Uint8Array(44 + length * frame)
  const view = new DataView(bytes.buffer)
  const write = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at)
  write(0, 'RIFF')
  view.setUint32(4, 36 + length * frame, true)
  write(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, channels, true)
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * frame, true)
  view.setUint16(32, frame, true)
  view.setUint16(34, 16, true)
  write(36, 'data')
  view.setUint32(40, length * frame, true)
  for (let channel = 0; channel < channels; channel += 1) {
    const samples = sound.getChannelData(channel)
    for (let i = 0; i < length; i += 1) {
      const sample = Math.max(-1, Math.min(1, samples[i]!))
      view.setInt16(44 + i * frame + 2 * channel, Math.round(sample * 0x7fff), true)
    }
  }
  return bytes
}

/** A sound as the kind that transitions have in files: other programs play no other there. */
export async function waveSound(file: File): Promise<{ readonly src: string; readonly name: string }> {
  const name = file.name.replace(/\.[^.]*$/, '.wav')
  if (/\.wav$/i.test(file.name)) return { src: toDataUrl(new Uint8Array(await file.arrayBuffer()), 'audio/wav'), name }
  return { src: toDataUrl(waveOf(await decoded(file)), 'audio/wav'), name }
}
