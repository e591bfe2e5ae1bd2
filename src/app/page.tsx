export default function Page() {
  return <main>Brimlet</main>;
}
