import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { Welcome } from './welcome.tsx'

const root = document.querySelector('#root')
if (!root) throw new Error('The page has no element to draw in')
createRoot(root).render(
  <StrictMode>
    <Welcome />
  </StrictMode>,
)
