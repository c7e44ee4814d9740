/** The speech process. Only here are the inference runtime and the models loaded, each on first use. */
import { messageOf } from '../../shared/message-of.js'
import { modelFolder } from './models.js'
import type { SpeechFailure, SpeechOperations, SpeechReply, SpeechRequest } from './speech-process.js'
import { loadSupertonic } from './supertonic.js'
import { loadWhisper } from './whisper.js'

const modelsFolder = process.argv[2]!

const failAs = (failure: SpeechFailure) => (error: unknown) => {
  throw Object.assign(new Error(messageOf(error)), { failure })
}
const importOrt = () => import('onnxruntime-node').catch(failAs('runtime'))
const importTransformers = () => import('@huggingface/transformers').catch(failAs('runtime'))

// A failed load stays cached here: the app replaces this process after any failure.
let whisper: ReturnType<typeof loadWhisper> | undefined
let supertonic: ReturnType<typeof loadSupertonic> | undefined

const operations: SpeechOperations = {
  hubUrl: async () => (await importTransformers()).env.remoteHost,
  async transcribe(samples, language) {
    whisper ??= importTransformers().then((library) => loadWhisper(library, modelsFolder))
    return (await whisper).transcribe(samples, language)
  },
  async synthesize(text, options) {
    supertonic ??= importOrt().then((ort) => loadSupertonic(ort, modelFolder(modelsFolder, 'tts')))
    return (await supertonic).synthesize(text, options)
  },
}

process.on('message', async ({ id, name, values }: SpeechRequest) => {
  const reply: SpeechReply = await Reflect.apply(operations[name], null, values).then(
    (value: unknown) => ({ id, value }),
    (error: { failure?: SpeechFailure }) => ({ id, failure: error?.failure ?? 'model', message: messageOf(error) }),
  )
  process.send?.(reply)
})
