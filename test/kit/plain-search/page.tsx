import { useState } from 'react'
import { createRoot } from 'react-dom/client'
import { fuzzyRank } from '#common/text/fuzzy-rank.ts'

// A field, a scorer and the best ten of 7,000 texts: what a search costs at the very least.

const texts = [
  ...Array.from({ length: 2000 }, (_, at) => `Task ${at}`),
  ...Array.from({ length: 5000 }, (_, at) => `Issue ${at}`),
]

function PlainSearch() {
  const [query, setQuery] = useState('')
  const found = query ? fuzzyRank(query, texts, (text) => text, { limit: 10 }) : []
  return (
    <>
      <input role="combobox" aria-label="Search" value={query} onChange={(event) => setQuery(event.target.value)} />
      <ul>
        {found.map(({ item }) => (
          <li key={item} role="option">
            {item}
          </li>
        ))}
      </ul>
    </>
  )
}

createRoot(document.querySelector('#root')!).render(<PlainSearch />)
