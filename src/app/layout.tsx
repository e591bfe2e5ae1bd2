import '@fontsource-variable/inter/opsz.css';
import '@fontsource-variable/inter/opsz-italic.css';
import '@fontsource-variable/jetbrains-mono/wght.css';
import '@/src/components/kit/theme.css';
import type { ReactNode } from 'react';
import { preload } from 'react-dom';
import { ThemeScript } from '@/src/components/kit/theme-script';
import { PageFrame } from '@/src/components/shell/frame';
import { Providers } from '@/src/components/shell/providers';

/** The browser would ask for the text's font only once it lays out the first words, in another one. */
const TEXT_FONT = new URL('@fontsource-variable/inter/files/inter-latin-opsz-normal.woff2', import.meta.url);

export default function RootLayout({ children }: { children: ReactNode }) {
  preload(TEXT_FONT.pathname, { as: 'font', type: 'font/woff2', crossOrigin: '' });
  return (
    // The theme is put on the element before React sees it.
    <html lang="en" suppressHydrationWarning>
      <head>
        <ThemeScript />
        {/* The frame puts each page's own before it. Among the metadata it would be reset with each page. */}
        <title>Brimlet</title>
        {/* Among the metadata it would come and go with each page, and the browser would style everything anew. */}
        <link rel="icon" href="/brimlet.svg" type="image/svg+xml" />
      </head>
      <body>
        <Providers>
          <PageFrame>{children}</PageFrame>
        </Providers>
      </body>
    </html>
  );
}
