import { app, dialog } from './desktop';
import { installMainProcessErrorHandlers } from './error-net';

/** Loaded before every other module: start-up fails as readily as later work. */
installMainProcessErrorHandlers({
  // Before the application is ready no box can be shown, and the log line is the whole report.
  presentFatal: (title, message) => app.isReady() && dialog.showErrorBox(title, message),
});

process.env.ELECTRON_DISABLE_SECURITY_WARNINGS = 'true';
if (process.env.NODE_ENV === 'development') process.env.ELECTRON_ENABLE_LOGGING = 'true';
