import { createRoot } from 'react-dom/client'
import type { Gallery } from './gallery.ts'
import '../styles/index.css'

const modules = import.meta.glob<{ default: Gallery }>('../**/*.gallery.tsx', { eager: true })
const galleries = Object.values(modules)
  .map((module) => module.default)
  .toSorted((a, b) => a.title.localeCompare(b.title))

function GalleryPage() {
  return (
    <div className="grid grid-cols-1 lg:grid-cols-2">
      {['dark', 'light'].map((theme) => (
        <main key={theme} data-theme={theme} className="min-h-dvh bg-canvas p-6 text-fg">
          {galleries.map(({ title, examples }) => (
            <section key={title} className="mb-12">
              <h2 className="mb-4 text-title font-semibold">{title}</h2>
              {Object.entries(examples).map(([name, example]) => (
                <figure key={name} className="mb-6">
                  <figcaption className="mb-2 text-secondary text-muted">{name}</figcaption>
                  {example}
                </figure>
              ))}
            </section>
          ))}
        </main>
      ))}
    </div>
  )
}

createRoot(document.getElementById('root')!).render(<GalleryPage />)
