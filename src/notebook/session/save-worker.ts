import { saveNotebook, type SaveReply, type SaveRequest } from './save-notebook'

addEventListener('message', ({ data }: MessageEvent<SaveRequest>) => {
  const reply = (answer: SaveReply, transfer: Transferable[] = []) => postMessage(answer, { transfer })
  saveNotebook(data).then(
    (bytes) => reply({ bytes }, [bytes.buffer]),
    (error: Error) => reply({ error: error.message }),
  )
})
