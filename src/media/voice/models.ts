import { join } from 'node:path'
import { VOICES, type VoiceModelKind } from '../../shared/voice.js'

interface Model {
  name: string
  /** Its path on the model hub. */
  repo: string
  /** A copy on the same hub, at a fixed revision, for when the publisher has withdrawn the first. */
  copy?: string
  /** In download order. The sizes serve progress only: the hub's files may differ. */
  files: { path: string; bytes: number }[]
}

export const MODELS: Record<VoiceModelKind, Model> = {
  stt: {
    name: 'Whisper large-v3 turbo',
    repo: 'onnx-community/whisper-large-v3-turbo',
    files: [
      { path: 'config.json', bytes: 1_332 },
      { path: 'generation_config.json', bytes: 3_897 },
      { path: 'preprocessor_config.json', bytes: 340 },
      { path: 'tokenizer.json', bytes: 2_480_617 },
      { path: 'tokenizer_config.json', bytes: 282_843 },
      { path: 'onnx/encoder_model_quantized.onnx', bytes: 644_822_195 },
      { path: 'onnx/decoder_model_merged_quantized.onnx', bytes: 439_936_716 },
    ],
  },
  tts: {
    name: 'Supertonic 3',
    repo: 'Supertone/supertonic-3',
    copy: 'supertone-oss-archive/supertonic-3/resolve/aafc6e32416a594460b32413efc49d7fe4ce6d46',
    files: [
      { path: 'onnx/tts.json', bytes: 8_253 },
      { path: 'onnx/unicode_indexer.json', bytes: 277_676 },
      { path: 'onnx/duration_predictor.onnx', bytes: 3_700_147 },
      { path: 'onnx/text_encoder.onnx', bytes: 36_416_150 },
      { path: 'onnx/vector_estimator.onnx', bytes: 256_534_781 },
      { path: 'onnx/vocoder.onnx', bytes: 101_424_195 },
      ...VOICES.map((voice) => ({ path: `voice_styles/${voice}.json`, bytes: 292_000 })),
    ],
  },
}

export const modelFolder = (modelsFolder: string, kind: VoiceModelKind) => join(modelsFolder, MODELS[kind].repo)
