import { hash, randomFillSync } from 'node:crypto'
import { VoiceModelCatalog } from '#contract/voice-models/kokoro.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { openVoicePage } from '#test/kit/voice/voice-page.ts'
import type { Bench } from './bench.ts'

const rounds = 5

/** What it costs to trust no file because of where it came from. */
const voiceModels: Bench = async () => {
  await using hub = await startModelHub()
  await using voice = await openVoicePage(hub)
  const content = randomFillSync(Buffer.alloc(VoiceModelCatalog.models.fp32.bytes))
  hub.files.set('model', content)
  const address = `${hub.env.ORVANE_MODEL_HUB_URL}/model`
  const file = { path: 'model', bytes: content.length, sha256: hash('sha256', content) }
  const time = (isChecked: boolean) =>
    voice.page.evaluate((given) => window.voicePage.timeDownload(...given), [address, file, isChecked] as const)

  await time(false)
  const [ours, yardstick]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    ours.push(await time(true))
    yardstick.push(await time(false))
  }
  return [
    {
      what: 'a checked download of 326 MB into the cache, against the same response as it comes',
      ours: Math.min(...ours),
      yardstick: Math.min(...yardstick),
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
  ]
}

export default voiceModels
