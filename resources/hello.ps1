# Verifies the current user with Windows Hello. With -Check, it only reports whether Hello is available. The
# last line printed is the result: "Available", "Verified", or the reason for the failure.
param([switch]$Check)

$ErrorActionPreference = 'Stop'
try {
    Add-Type -AssemblyName System.Runtime.WindowsRuntime
    $verifier = [Windows.Security.Credentials.UI.UserConsentVerifier, Windows.Security.Credentials.UI, ContentType = WindowsRuntime]
    $availability = [Windows.Security.Credentials.UI.UserConsentVerifierAvailability, Windows.Security.Credentials.UI, ContentType = WindowsRuntime]
    $verification = [Windows.Security.Credentials.UI.UserConsentVerificationResult, Windows.Security.Credentials.UI, ContentType = WindowsRuntime]

    # PowerShell can't wait for such an operation itself, so it is turned into a task first.
    $asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
        $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
        $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation`1'
    } | Select-Object -First 1

    if ($Check) {
        $task = $asTask.MakeGenericMethod($availability).Invoke($null, @($verifier::CheckAvailabilityAsync()))
    } else {
        $task = $asTask.MakeGenericMethod($verification).Invoke($null, @($verifier::RequestVerificationAsync('Nuvelo Mail')))
    }
    Write-Output $task.GetAwaiter().GetResult().ToString()
} catch {
    Write-Output 'Error'
}
