export function App() {
  return (
    <main className="grid min-h-dvh place-items-center">
      <h1 className="text-title font-semibold">LoomDesk</h1>
    </main>
  )
}
