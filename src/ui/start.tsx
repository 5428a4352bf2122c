import { startPage } from './foundation/start/start-page.tsx'
import { createPageRouter } from './routes.tsx'

const element = document.querySelector('#root')
if (!element) throw new Error('The page has no element to draw in')
await startPage(element, createPageRouter)
