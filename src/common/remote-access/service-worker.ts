// What served pages and their service worker agree on. The worker, `ui/public/orvane-sw.js`, has copies of these.

export const serviceWorkerPath = '/orvane-sw.js'

/** Where a click on a notice leads, for a window that was opened without an address. */
export const pendingNavigationPlace = { database: 'orvane-sw', store: 'kv', key: 'pending-navigation' } as const

export const workerMessages = { navigate: 'orvane-navigate', claim: 'orvane-voice-runtime-claim' } as const

/** Files of the voice detector, kept by the browser. A key is the origin, which no network leads to, and the path. */
export const voiceRuntimeCache = {
  name: 'orvane-voice-runtime',
  keyOrigin: 'https://voice-runtime.orvane.local',
  /** A folder and the file follow. */
  path: '/voice-runtime/vad/',
  files: [
    'vad.worklet.bundle.min.js',
    'silero_vad_legacy.onnx',
    'ort-wasm-simd-threaded.wasm',
    'ort-wasm-simd-threaded.mjs',
    'ort-wasm-simd-threaded.jsep.wasm',
    'ort-wasm-simd-threaded.jsep.mjs',
  ],
} as const
