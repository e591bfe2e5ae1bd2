import './boot';

// Only now, so that what goes wrong while it loads is told, too.
await import('./program');
