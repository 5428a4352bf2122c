/*
 * Shows a static landing page with the product's name and a note on its state.
 */
import './welcome.css'

export function Welcome() {
  return (
    <main className="welcome">
      <h1>Orvane</h1>
      <p>A workbench for people who let AI coding agents work on their git repositories.</p>
      <p className="welcome-state">The workbench itself is still being built.</p>
    </main>
  )
}
