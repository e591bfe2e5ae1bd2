/*
 * Passes GET, POST and PUT below `/auth/v1/` to one forwarder.
 */
import { forwardToAuthService } from '@/src/auth/forward';

export const GET = forwardToAuthService;
export const POST = forwardToAuthService;
export const PUT = forwardToAuthService;
