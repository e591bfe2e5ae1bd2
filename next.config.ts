import type { NextConfig } from 'next';

const config: NextConfig = {
  output: 'standalone',
  reactStrictMode: true,
  poweredByHeader: false,
  devIndicators: false,
  // `npm run check` has the types; the build needn't look again.
  typescript: { ignoreBuildErrors: true },
};

export default config;
