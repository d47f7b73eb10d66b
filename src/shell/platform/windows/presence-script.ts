/*
 * Generates a PowerShell script that keeps a tray icon, shows notifications and flashes windows,
 * and the XML for those notifications. The script compiles C# types for the native calls and for
 * the class that Windows activates on a click. A background thread passes each line from stdin to
 * the UI thread, which executes it, while clicks go out through one reporting method as lines on
 * stdout.
 */
import type { DesktopNotification, PresenceOptions } from '../presence.ts';
import { psLiteral } from './powershell.ts';

type Appearance = Pick<PresenceOptions, 'name' | 'appId' | 'activatorId' | 'iconPath'> & {
  trayMenu: { label: string }[];
};

/**
 * Width and height in pixels to which the picture is scaled before it becomes the tray icon.
 */
const ICON_SIZE = 30;

/**
 * Builds the tray helper. It reads one command per line from stdin, {"toast": XML} or {"flash": PID}, writes "ready" and
 * then the user's clicks to stdout, and exits when stdin closes.
 */
export function presenceScript({ name, appId, activatorId, iconPath, trayMenu }: Appearance): string {
  // Clicks are reported by position, starting at zero, so the second entry writes "menu 1".
  // Whoever reads the output must use the same order of entries.
  const menu = trayMenu.map(
    ({ label }, index) => `$menu.Items.Add(${psLiteral(label)}).add_Click({[Desktop]::Report('menu ${index}')})`,
  );
  // The order of the steps matters. The types must be compiled before their first use, and "ready"
  // is written once the icon is visible and the activator is registered. An error before that ends
  // the script, whereas a failing command is caught, written to stderr and doesn't stop later
  // ones. Run blocks until stdin closes, and only then is the icon removed. The C# code stands in
  // a single-quoted here-string, so PowerShell expands nothing in it, and the closing mark must
  // stay at the start of its line.
  return `
$ErrorActionPreference='Stop'
[Console]::OutputEncoding=[Text.Encoding]::UTF8
Add-Type -AssemblyName System.Windows.Forms,System.Drawing
Add-Type -ReferencedAssemblies System.Windows.Forms -TypeDefinition @'
${desktopTypes(activatorId)}
'@
[Desktop]::SetCurrentProcessExplicitAppUserModelID(${psLiteral(appId)})
[Desktop]::RegisterActivator()
$null=[Windows.UI.Notifications.ToastNotificationManager,Windows.UI.Notifications,ContentType=WindowsRuntime]
$null=[Windows.Data.Xml.Dom.XmlDocument,Windows.Data.Xml.Dom.XmlDocument,ContentType=WindowsRuntime]
$notifier=[Windows.UI.Notifications.ToastNotificationManager]::CreateToastNotifier(${psLiteral(appId)})
$menu=New-Object Windows.Forms.ContextMenuStrip
${menu.join('\n')}
$picture=New-Object Drawing.Bitmap ([Drawing.Image]::FromFile(${psLiteral(iconPath)})),${ICON_SIZE},${ICON_SIZE}
$tray=New-Object Windows.Forms.NotifyIcon
$tray.Icon=[Drawing.Icon]::FromHandle($picture.GetHicon())
$tray.Text=${psLiteral(name)}
$tray.ContextMenuStrip=$menu
$tray.add_MouseClick({if($_.Button -eq 'Left'){[Desktop]::Report('tray')}})
$tray.Visible=$true
[Desktop]::Report('ready')
[Desktop]::Listen([Action[string]]{
  param($line)
  try{
    $command=ConvertFrom-Json $line
    if($command.flash){[Desktop]::Flash($command.flash)}
    if($command.toast){
      $xml=New-Object Windows.Data.Xml.Dom.XmlDocument
      $xml.LoadXml($command.toast)
      $notifier.Show((New-Object Windows.UI.Notifications.ToastNotification $xml))
    }
  }catch{[Console]::Error.WriteLine($_)}
})
[Windows.Forms.Application]::Run()
$tray.Dispose()`.trim();
}

/** Windows activates the class by its id and passes it the key of the clicked notification. */
function desktopTypes(activatorId: string): string {
  // The Guid attribute takes the id without braces. Reading the form's Handle creates its window
  // on the UI thread, without which BeginInvoke would throw. The exit is posted to the same queue
  // as the commands, so those read before stdin closed are executed first. The output flushes
  // itself, since a click would otherwise wait in the buffer. The fields of FlashInfo must keep
  // their order, because Windows reads them by position.
  return `
using System;
using System.Diagnostics;
using System.IO;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Windows.Forms;

[ComImport, Guid("53E31837-6600-4A81-9395-75CFFE746F94"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface INotificationActivationCallback {
  void Activate([MarshalAs(UnmanagedType.LPWStr)] string appId, [MarshalAs(UnmanagedType.LPWStr)] string key,
    IntPtr inputs, uint count);
}

[ComVisible(true), ClassInterface(ClassInterfaceType.None), Guid("${activatorId.replace(/[{}]/g, '')}")]
public class NotificationActivator : INotificationActivationCallback {
  public void Activate(string appId, string key, IntPtr inputs, uint count) { Desktop.Report("notification " + key); }
}

public static class Desktop {
  [StructLayout(LayoutKind.Sequential)]
  struct FlashInfo { public int Size; public IntPtr Window; public int Flags; public int Count; public int Timeout; }

  [DllImport("user32.dll")] static extern bool FlashWindowEx(ref FlashInfo info);
  [DllImport("user32.dll")] static extern bool AllowSetForegroundWindow(int process);
  [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
  public static extern void SetCurrentProcessExplicitAppUserModelID(string appId);

  static readonly TextWriter output = new StreamWriter(Console.OpenStandardOutput()) { AutoFlush = true };

  // The click lets this process take the foreground. Pass that right on to the browser.
  public static void Report(string choice) { AllowSetForegroundWindow(-1); output.WriteLine(choice); }

  public static void RegisterActivator() {
    new RegistrationServices().RegisterTypeForComClients(typeof(NotificationActivator),
      RegistrationClassContext.LocalServer, RegistrationConnectionType.MultipleUse);
  }

  // Flags 14: flash the taskbar button until the window is in the foreground.
  public static void Flash(int process) {
    var info = new FlashInfo { Window = Process.GetProcessById(process).MainWindowHandle, Flags = 14 };
    info.Size = Marshal.SizeOf(info);
    FlashWindowEx(ref info);
  }

  // Commands are read on a background thread and executed on the UI thread.
  public static void Listen(Action<string> execute) {
    var messages = new Form();
    var handle = messages.Handle;
    var reader = new Thread(() => {
      using (var input = new StreamReader(Console.OpenStandardInput(), Encoding.UTF8)) {
        for (var line = input.ReadLine(); line != null; line = input.ReadLine()) messages.BeginInvoke(execute, line);
      }
      messages.BeginInvoke(new Action(Application.Exit));
    });
    reader.IsBackground = true;
    reader.Start();
  }
}`.trim();
}

/**
 * The key travels in the launch attribute, which Windows hands back to the activator on a click,
 * so key "7" is reported as "notification 7". An empty body adds no second line of text.
 */
export function toastXml({ title, body, key }: DesktopNotification): string {
  const texts = [title, ...(body ? [body] : [])].map((text) => `<text>${escapeXml(text)}</text>`);
  const visual = `<visual><binding template="ToastGeneric">${texts.join('')}</binding></visual>`;
  return `<toast launch="${escapeXml(key)}">${visual}</toast>`;
}

/**
 * Matches what XML 1.0 doesn't allow, such as most control characters, which would make LoadXml
 * fail. With the u flag an emoji counts as one character and stays, while half of a surrogate pair
 * is removed.
 */
const NOT_IN_XML = /[^\t\n\r\u{20}-\u{d7ff}\u{e000}-\u{fffd}\u{10000}-\u{10ffff}]/gu;

/**
 * Replaces all marks in a single pass, so the ampersands it inserts aren't escaped again: "<"
 * becomes "&lt;" and not "&amp;lt;". The double quote matters for the launch attribute, which it
 * would end.
 */
function escapeXml(text: string): string {
  const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
  return text.replace(NOT_IN_XML, '').replace(/[&<>"]/g, (mark) => marks[mark]!);
}
