// Runs where sound is processed: the page's own thread could miss some of it.

declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void

const batchLength = 4096

/** Sends the recorded samples to the page in batches, and `null` after the last one. */
class SpeechRecorder extends AudioWorkletProcessor {
  #batch = new Float32Array(batchLength)
  #length = 0
  #isStopped = false

  constructor() {
    super()
    this.port.addEventListener('message', () => {
      this.#isStopped = true
      this.#flush()
      this.port.postMessage(null)
    })
    this.port.start()
  }

  process([input]: readonly (readonly Float32Array[])[]): boolean {
    const samples = input?.[0]
    if (samples && !this.#isStopped) {
      if (this.#length + samples.length > batchLength) this.#flush()
      this.#batch.set(samples, this.#length)
      this.#length += samples.length
    }
    return !this.#isStopped
  }

  #flush(): void {
    this.port.postMessage(this.#batch.slice(0, this.#length))
    this.#length = 0
  }
}

registerProcessor('speech-recorder', SpeechRecorder)
