import { uploadFileMultipart } from '@/src/actions/storage';
import { fileAsDataUrl, leftInPlace, pathOnThisComputer } from '@/src/components/common/file-upload';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { useBrimletUserStore } from '@/src/stores/user';
import type { PromptFile } from './prompt-files.pure';

export interface UploadedFile extends PromptFile {
  /** For agents of this computer, which can't sign in to the cloud. */
  path?: string;
}

/**
 * Hands attached files over by storing them in the account's cloud. What fails names the file, and says why. A `hosted` agent
 * can open them nowhere else.
 */
export function useUpload(tag: string, failure: string, hosted = false) {
  const userId = useBrimletUserStore(({ id }) => id);
  const organizationId = useBrimletOrganizationStore(({ id }) => id);
  return async ({ file, ...attached }: PromptFile & { file: File }): Promise<UploadedFile> => {
    const { filename, mediaType } = attached;
    const here = hosted ? undefined : await leftInPlace(file);
    if (here) return { ...attached, ...here };
    const { url } = await uploadFileMultipart({
      file: await fileAsDataUrl(file),
      file_name: filename,
      file_type: mediaType,
      prefix: 'project-files',
      tags: [tag],
      organization_id: organizationId,
      uploaded_by_user_id: userId,
    }).catch(({ message }: Error) => {
      throw new Error(`${failure} ${filename}. ${message}`);
    });
    return { ...attached, url, path: await pathOnThisComputer(file) };
  };
}
