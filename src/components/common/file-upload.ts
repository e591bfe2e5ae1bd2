/** A file's whole content as a data address. Fails for one that was moved or changed since it was picked. */
export const readAsDataUrl = (file: File) =>
  new Promise<string>((done, fail) => {
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result));
    reader.onerror = () =>
      fail(new Error(`“${file.name}” can’t be read any more. Attach it again, or remove it.`));
    reader.readAsDataURL(file);
  });
