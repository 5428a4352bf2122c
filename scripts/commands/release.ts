/*
 * Packs the current version into a release file, by default under .cache/release. The arguments,
 * the key and the feed address are checked before the slow build begins, so a wrong setting stops
 * the command early with a SetupError. Without a key the release is still packed, but takes no
 * updates.
 */
import { createPrivateKey } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, relative } from 'node:path'
import { readMakerServices } from '#backend/foundation/maker-services.ts'
import { isSafeRoad } from '#platform/updater/download.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { prepareDist } from '../build/prepare.ts'
import { SetupError } from '../setup/machine.js'
import { root } from '../setup/packages.js'

/** Packs this version for people who have no checkout: `npm run release -- [FOLDER]`. */
export default async function release(args: string[]): Promise<void> {
  const [folder = join(root, '.cache/release'), ...others] = args
  // A leading dash is taken for a mistyped option, not for a folder.
  if (folder.startsWith('-') || others.length > 0) throw new SetupError('Usage: npm run release -- [FOLDER]')
  const key = readKey(process.env.ORVANE_RELEASE_KEY)
  const feedAddress = readMakerServices(process.env).updateFeed
  // Whoever got such a version by an update would get no further one.
  if (key && !(URL.canParse(feedAddress) && isSafeRoad(new URL(feedAddress)))) {
    throw new SetupError('ORVANE_UPDATE_FEED_URL must name the address of feed.json, which begins with https://.')
  }
  // Missing notes only lead to a message; the release goes on.
  const note = `changelog/v${packageJson.version}.md`
  if (!existsSync(join(root, note))) {
    console.log(`This version has no release notes: whoever updates to it reads none. They belong into ${note}.`)
  }
  await prepareDist()
  console.log(`Packing Orvane ${packageJson.version}…`)
  const { packRelease } = await import('../build/release.ts')
  const file = await packRelease({
    version: packageJson.version,
    folder,
    key,
    feedAddress,
  })
  console.log(`${relative(process.cwd(), file)} (${Math.round(statSync(file).size / 1e6)} MB)`)
  if (!key) {
    console.log(
      'It takes no updates. For a release that does, make a key once, as README.md shows, and name it in ORVANE_RELEASE_KEY.',
    )
  }
}

/**
 * Gives null if no key is named, and throws if one is named but unusable, so that a wrong key does
 * not quietly lead to a release without updates.
 */
function readKey(file: string | undefined) {
  if (!file) return null
  try {
    const key = createPrivateKey(readFileSync(file))
    if (key.asymmetricKeyType === 'ed25519') return key
  } catch (err) {
    throw new SetupError(`The key in ORVANE_RELEASE_KEY cannot be read: ${(err as Error).message}`)
  }
  // Reached by a readable key of another type. It stands outside the try, whose catch would report
  // it as unreadable.
  throw new SetupError('ORVANE_RELEASE_KEY must name an Ed25519 key.')
}
