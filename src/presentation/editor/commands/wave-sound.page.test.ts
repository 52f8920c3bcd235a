/*
 * Records a short synthetic tone as WebM in the browser, puts it through `waveSound` and decodes
 * the data URL that comes back, so real codecs judge the result instead of a comparison of bytes.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { parseDataUrl } from '@/ooxml'
import { waveSound } from './wave-sound'

test('a sound of another kind becomes one that transitions can have in other programs', async () => {
  // Tones begin only after a press.
  await userEvent.keyboard('a')
  const recorder = new MediaRecorder(toneStream(), { mimeType: 'audio/webm' })
  const recorded = new Promise<Blob>((resolve) => (recorder.ondataavailable = ({ data }) => resolve(data)))
  recorder.start()
  setTimeout(() => recorder.stop(), 300)
  const { src, name } = await waveSound(new File([await recorded], 'Harbour bell.webm'))
  const { bytes, mediaType } = parseDataUrl(src)!
  const context = new OfflineAudioContext(1, 1, 44_100)
  // `Uint8Array.from` copies, so this buffer holds exactly the bytes of the sound; the buffer
  // behind a view may be larger.
  const { duration } = await context.decodeAudioData(Uint8Array.from(bytes).buffer)
  expect([name, mediaType, duration > 0.1]).toEqual(['Harbour bell.wav', 'audio/wav', true])
})

function toneStream(): MediaStream {
  const context = new AudioContext()
  const end = context.createMediaStreamDestination()
  const source = new OscillatorNode(context)
  source.connect(end)
  source.start()
  return end.stream
}
