// Some modules need them as soon as they are read.
import './foundation/start/map-insertion.ts'
import './foundation/start/random-uuid.ts'
import './first-page.ts'
// oxlint-disable-next-line no-restricted-imports -- the version's one home
import { version } from '../../package.json'
import { startPage } from './start-page.tsx'
import './shell/theme/base.css'

const element = document.querySelector('#root')
if (!element) throw new Error('The page has no element to draw in')
await startPage({ element, appVersion: version })
