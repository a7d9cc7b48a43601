import type { MainWindow } from '../../lib/application/desktop/main-window.js';
import type { Shell } from '../../shell/shell.js';

interface Dependencies {
  shell: Shell;
  mainWindow: MainWindow;
  /** Into the display language. */
  nativeText(text: string): string;
}

interface Question {
  title: string;
  message: string;
  detail: string;
  /** The button that agrees. */
  yes: string;
}

/** What the other parts ask the user through the system's own windows. */
export function createDialogs({ shell, mainWindow, nativeText }: Dependencies) {
  return {
    chooseFile: (title: string) => shell.dialogs.openFile(mainWindow.current()!, { title: nativeText(title) }),

    chooseNewFile: (name: string) =>
      shell.dialogs.saveFile(mainWindow.current()!, {
        defaultPath: name,
        filters: [{ name: 'JSON', extensions: ['json'] }],
      }),

    /** Shows the window with a question. */
    async confirm({ title, message, detail, yes }: Question): Promise<boolean> {
      mainWindow.show();
      const answer = await shell.dialogs.ask(mainWindow.current()!, {
        title: nativeText(title),
        message: nativeText(message),
        detail,
        buttons: [yes, '取消'].map(nativeText),
        defaultButton: 0,
        cancelButton: 1,
      });
      return answer === 0;
    },
  };
}
