export { signedUrl as GET } from '@/src/actions/server/voice-service';
