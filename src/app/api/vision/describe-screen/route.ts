export { describeScreen as POST } from '@/src/actions/server/voice-service';
